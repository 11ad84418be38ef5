import TrendingUpIcon from '@mui/icons-material/TrendingUp';
import VisibilityIcon from '@mui/icons-material/Visibility';
import VisibilityOffIcon from '@mui/icons-material/VisibilityOff';
import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { getMargins } from '../../execution/page';
import { indianCurrencyFormatter, setting } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { gainColour, useSLTargetMTMData } from '../../rules/page';
import { useUserSettings } from '../../shell/account/page';
import { LevelField } from './LevelField';
import { wholeSideExits } from './mtmLimits';
import { useMtmLimits } from './useMtmLimits';

/** The MTM of the primary account, with a stop loss and a target on it that act while the card is there. */
export const MTMPrice = () => {
  const cache = useQueryClient();
  const { primaryBroker, isMTMShow, setIsMTMShow } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const limits = useMtmLimits(primaryBroker.id);
  const { mtm } = limits;
  const isShown = isMTMShow && !setting(settings, 'hide_pnl');
  const margin = Number(getMargins(cache, primaryBroker).total);

  return (
    <Card sx={{ justifyContent: 'space-between', gap: 1, height: 89, px: 1.5, py: 1, minWidth: 0 }}>
      <Stack direction="row" sx={{ alignItems: 'center', gap: 0.5 }}>
        <Typography variant="body2">MTM :</Typography>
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
          sx={{ fontWeight: 'bold', color: isShown ? gainColour(mtm) : 'text.secondary' }}
        >
          {isShown ? indianCurrencyFormatter(mtm) : '(Hidden)'}
        </Typography>
        <Box sx={{ flex: 1 }} />
        {isShown && (
          <Typography variant="body2" noWrap sx={{ color: gainColour(mtm) }}>
            ( {percentageOfMargin(mtm, margin)} )
          </Typography>
        )}
      </Stack>
      <Stack direction="row" sx={{ gap: 1 }}>
        <LevelField
          kind="SL"
          label={<StopLossLabel onToggle={limits.toggleTrailing} />}
          placeholder="Enter SL"
          limits={limits}
        />
        <LevelField
          kind="Target"
          label="Target"
          placeholder="Enter TP"
          furtherExits={wholeSideExits}
          limits={limits}
        />
      </Stack>
    </Card>
  );
};

const percentageOfMargin = (mtm: number, margin: number): string => {
  const percentage = ((mtm * 100) / margin).toFixed(2);
  return margin === 0 || percentage === '-0.00' ? '0.00' : percentage;
};

/** With a level there is the choice whether it follows the MTM upwards. */
const StopLossLabel = ({ onToggle }: { onToggle: () => void }) => {
  const { data: record } = useSLTargetMTMData('SL');
  const hint = record?.trailing ? 'Click to Enable Fixed SL' : 'Click to Enable SL Trailing';
  return (
    <>
      SL
      {record?.value && (
        <Tooltip title={hint}>
          <IconButton
            edge="end"
            aria-label={hint}
            aria-pressed={record.trailing === true}
            onClick={onToggle}
            sx={{ ml: 0.5, mr: 0, width: 20, height: 20 }}
          >
            <TrendingUpIcon
              sx={{ fontSize: 18, color: record.trailing ? 'success.main' : 'text.secondary' }}
            />
          </IconButton>
        </Tooltip>
      )}
    </>
  );
};
