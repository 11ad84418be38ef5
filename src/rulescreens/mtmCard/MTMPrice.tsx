import VisibilityIcon from '@mui/icons-material/Visibility';
import VisibilityOffIcon from '@mui/icons-material/VisibilityOff';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { getMargins } from '../../execution/page';
import { indianCurrencyFormatter, setting } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { gainColour, useSLTargetMTMData } from '../../rules/page';
import { useUserSettings } from '../../shell/account/page';
import { canShare } from '../../ui/page';
import { LevelCard, LevelField } from './LevelField';
import { mtmCodeGroups, targetCodeGroups } from './mtmLimits';
import { ShareMtmButton } from './ShareMtmButton';
import { useMtmLimits } from './useMtmLimits';

/** The MTM of the primary account, with the stop loss and the target on it. */
export const MTMPrice = () => {
  const cache = useQueryClient();
  const { primaryBroker, isMTMShow, setIsMTMShow } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const limits = useMtmLimits(primaryBroker.id);
  const { mtm } = limits;
  const { data: sl } = useSLTargetMTMData('SL');
  const { data: target } = useSLTargetMTMData('Target');
  const fieldOf = (record: typeof sl) => ({
    level: String(record?.value ?? '').replace(/\.00$/, ''),
    code: record?.qty,
    actions: limits,
  });
  const isShown = isMTMShow && !setting(settings, 'hide_pnl');
  const margin = Number(getMargins(cache, primaryBroker).total);

  return (
    <LevelCard>
      <Stack direction="row" sx={{ alignItems: 'center', gap: 0.5 }}>
        <Stack sx={{ minWidth: 52, flexShrink: 0, whiteSpace: 'nowrap', '& > p': { lineHeight: 1.1 } }}>
          <Typography variant="body2">MTM :</Typography>
          {isShown && (
            <Typography sx={{ fontSize: 11, color: gainColour(mtm) }}>
              ( {percentageOfMargin(mtm, margin)} )
            </Typography>
          )}
        </Stack>
        <IconButton
          aria-label={isMTMShow ? 'Hide MTM' : 'Show MTM'}
          edge="end"
          onClick={() => setIsMTMShow(!isMTMShow)}
          sx={{ mr: 0, width: 20, height: 20 }}
        >
          {isMTMShow ? <VisibilityOffIcon sx={{ fontSize: 16 }} /> : <VisibilityIcon sx={{ fontSize: 16 }} />}
        </IconButton>
        <Typography
          variant="body2"
          noWrap
          sx={{
            flexShrink: 0,
            fontWeight: 'bold',
            ...(isShown
              ? { fontSize: 22, lineHeight: 1, color: gainColour(mtm) }
              : { color: 'text.secondary' }),
          }}
        >
          {isShown ? indianCurrencyFormatter(mtm) : '(Hidden)'}
        </Typography>
        <Box sx={{ flex: 1 }} />
        {canShare() && <ShareMtmButton accountId={primaryBroker.id} />}
      </Stack>
      <Stack direction="row" sx={{ gap: 1 }}>
        <LevelField kind="SL" {...fieldOf(sl)} groups={mtmCodeGroups} isTrailing={sl?.trailing} />
        <LevelField kind="Target" {...fieldOf(target)} groups={targetCodeGroups} isAccented />
      </Stack>
    </LevelCard>
  );
};

const percentageOfMargin = (mtm: number, margin: number): string => {
  const percentage = ((mtm * 100) / margin).toFixed(2);
  return margin === 0 || percentage === '-0.00' ? '0.00' : percentage;
};
