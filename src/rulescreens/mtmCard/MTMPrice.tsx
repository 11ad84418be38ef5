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
import { gainColour, useMtmData, useSLTargetMTMData } from '../../rules/page';
import { useUserSettings } from '../../shell/account/page';
import { canShare } from '../../ui/page';
import { LevelCard, LevelField } from './LevelField';
import { mtmCodeGroups, targetCodeGroups } from './mtmLimits';
import { ShareMtmButton } from './ShareMtmButton';
import { useMtmLimits } from './useMtmLimits';

/** The percentage stands under the label, which leaves the line to the figure. */
const head = {
  display: 'grid',
  gridTemplateColumns: 'minmax(52px, auto) auto 1fr auto',
  alignItems: 'center',
  columnGap: 0.5,
  whiteSpace: 'nowrap',
  '& > :not(p)': { gridRow: 'span 2' },
};

/** The MTM of the primary account, with the stop loss and the target on it. */
export const MTMPrice = () => {
  const { primaryBroker, isMTMShow, setIsMTMShow } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const limits = useMtmLimits(primaryBroker.id);
  const { data: sl } = useSLTargetMTMData('SL');
  const { data: target } = useSLTargetMTMData('Target');
  const fieldOf = (record: typeof sl) => ({
    level: String(record?.value ?? '').replace(/\.00$/, ''),
    code: record?.qty,
    actions: limits,
  });
  const isShown = isMTMShow && !setting(settings, 'hide_pnl');

  return (
    <LevelCard>
      <Box sx={head}>
        <Typography variant="body2" sx={{ gridArea: isShown ? '1 / 1' : '1 / 1 / 3', lineHeight: 1.1 }}>
          MTM :
        </Typography>
        <IconButton
          aria-label={isMTMShow ? 'Hide MTM' : 'Show MTM'}
          edge="end"
          onClick={() => setIsMTMShow(!isMTMShow)}
          sx={{ mr: 0, width: 20, height: 20 }}
        >
          {isMTMShow ? <VisibilityOffIcon sx={{ fontSize: 16 }} /> : <VisibilityIcon sx={{ fontSize: 16 }} />}
        </IconButton>
        <MtmFigures isShown={isShown} />
        {canShare() && <ShareMtmButton accountId={primaryBroker.id} />}
      </Box>
      <Stack direction="row" sx={{ gap: 1 }}>
        <LevelField kind="SL" {...fieldOf(sl)} groups={mtmCodeGroups} isTrailing={sl?.trailing} />
        <LevelField kind="Target" {...fieldOf(target)} groups={targetCodeGroups} isAccented />
      </Stack>
    </LevelCard>
  );
};

/** The figures of the card: a new price draws only them again. */
const MtmFigures = ({ isShown }: { isShown: boolean }) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: mtm = 0, isUnknown } = useMtmData(primaryBroker.id).data ?? {};
  const margin = Number(getMargins(cache, primaryBroker).total);
  return (
    <>
      <Typography
        variant="body2"
        noWrap
        sx={{
          gridRow: 'span 2',
          fontWeight: 'bold',
          ...(isShown
            ? { fontSize: 22, lineHeight: 1, color: isUnknown ? 'text.secondary' : gainColour(mtm) }
            : { color: 'text.secondary' }),
        }}
      >
        {isShown ? (isUnknown ? '–' : indianCurrencyFormatter(mtm)) : '(Hidden)'}
      </Typography>
      {isShown && !isUnknown && (
        <Typography sx={{ gridArea: '2 / 1', fontSize: 11, lineHeight: 1.1, color: gainColour(mtm) }}>
          ( {percentageOfMargin(mtm, margin)} )
        </Typography>
      )}
    </>
  );
};

const percentageOfMargin = (mtm: number, margin: number): string => {
  const percentage = ((mtm * 100) / margin).toFixed(2);
  return margin === 0 || percentage === '-0.00' ? '0.00' : percentage;
};
