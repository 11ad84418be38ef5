import CandlestickChart from '@mui/icons-material/CandlestickChart';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useInstrumentStoreContext } from '../../model/page';
import { useAtmPremium, useOpenSpotWindow, useSLTargetAtmData } from '../../rules/page';
import { isPriceText } from '../../trading/page';
import { LevelCard, LevelField } from '../mtmCard/LevelField';
import { fractions } from '../mtmCard/mtmLimits';
import { useAtmLevels } from './useAtmLevels';

const groups = Object.entries({ E: 'Exit', A: 'Add', IE: 'Instruemnt Exit' }).map(([word, label]) => ({
  label,
  options: fractions.map(([share, text]) => ({ code: `${word} ${share}`, label: `${word} ${text}` })),
}));

const Premium = () => <b>{useAtmPremium().toFixed(2)}</b>;

/** The premium of the ATM straddle, with a stop loss above it and a target below. */
export const ATMStraddlePriceSLTarget = () => {
  const { atmPrice } = useInstrumentStoreContext();
  const { data: sl } = useSLTargetAtmData('SL');
  const { data: target } = useSLTargetAtmData('Target');
  const levels = useAtmLevels();
  const openSpotWindow = useOpenSpotWindow();
  const field = { of: 'ATM', groups, actions: levels, accepts: isPriceText, isAccented: true };
  return (
    <LevelCard>
      <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
        <Typography variant="body2" noWrap>
          ATM : <Premium /> ({atmPrice})
        </Typography>
        <Tooltip title="Straddle & Spot Chart (Spot, Synthetic, Straddle)">
          <IconButton
            edge="end"
            onClick={() => openSpotWindow('chart')}
            sx={{ mr: 0, width: 20, height: 20 }}
          >
            <CandlestickChart sx={{ fontSize: 18 }} />
          </IconButton>
        </Tooltip>
      </Stack>
      <Stack direction="row" sx={{ gap: 1 }}>
        <LevelField {...field} kind="SL" level={sl?.value ?? ''} code={sl?.qty} isTrailing={sl?.trailing} />
        <LevelField {...field} kind="Target" level={target?.value ?? ''} code={target?.qty} />
      </Stack>
    </LevelCard>
  );
};
