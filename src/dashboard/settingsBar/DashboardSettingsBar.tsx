import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import MenuItem from '@mui/material/MenuItem';
import Stack from '@mui/material/Stack';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import TextField from '@mui/material/TextField';
import {
  InstrumentIntervals,
  setting,
  storedDisplayRowMultiplier,
  storedHedgeDistance,
  storedStrategyGroup,
} from '../../model';
import {
  keepHedgeFlag,
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
  useWhenChanged,
} from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { selectMenuProps } from '../../ui/page';
import { OrderQuantity } from './OrderQuantity';
import { useServerFeedSubscription } from './useServerFeedSubscription';
import { useWholeLots } from './useWholeLots';

/** The tabs in their order, each with the order defaults that it uses. */
const strategies = [
  { value: 'straddle', label: 'Straddle', uses: ['hedge', 'quantity', 'range'] },
  { value: 'strangle', label: 'Strangle', uses: ['hedge', 'quantity', 'range'] },
  { value: 'entry', label: 'Auto-Entry', uses: ['hedge'] },
  { value: 'prebuilt', label: 'Prebuilt', uses: ['hedge', 'quantity', 'range'] },
  { value: 'custom', label: 'Custom', uses: ['quantity'] },
  { value: 'pair', label: 'Pair', uses: [] },
  { value: 'calendar', label: 'Calendar', uses: [] },
  { value: 'ratio', label: 'Ratio', uses: [] },
  { value: 'churning', label: 'Churning', uses: [] },
];

const HEDGE_STEPS = 35;
const WIDEST_RANGE = 60;

const upTo = (count: number, step = 1): number[] =>
  Array.from({ length: count }, (_, place) => (place + 1) * step);

interface NumberSelectProps {
  label: string;
  value: number;
  options: number[];
  onChoose: (value: number) => void;
  disabled?: boolean;
}

const NumberSelect = ({ label, value, options, onChoose, disabled }: NumberSelectProps) => (
  <TextField
    select
    size="small"
    label={label}
    value={options.includes(value) ? value : ''}
    disabled={disabled}
    onChange={({ target }) => onChoose(Number(target.value))}
    slotProps={{
      inputLabel: { shrink: true },
      // A distance that the list does not offer still counts, so it is shown.
      select: { MenuProps: selectMenuProps, displayEmpty: true, renderValue: () => value },
    }}
    sx={{ minWidth: label.length > 8 ? 112 : 76 }}
  >
    {options.map((option) => (
      <MenuItem key={option} value={option}>
        {option}
      </MenuItem>
    ))}
  </TextField>
);

/** Chooses the strategy panel, and holds the defaults of its orders. */
export const DashboardSettingsBar = () => {
  const instruments = useInstrumentStoreContext();
  const { instrumentName, strategyGroup, displayRowMultiplier } = instruments;
  const { hedgeFlag, setHedgeFlag, hedgeDistance, setHedgeDistance } = useOrderStoreContext();
  const { data: settings } = useUserSettings();
  const isHedgeDefault = setting(settings, 'is_hedge');
  useServerFeedSubscription();
  useWholeLots();
  useWhenChanged([isHedgeDefault], () => {
    if (settings && !isHedgeDefault && !hedgeFlag) keepHedgeFlag(false, settings);
  });

  const uses = strategies.find(({ value }) => value === strategyGroup)?.uses ?? [];
  return (
    <Stack direction="row" sx={{ flexWrap: 'wrap', alignItems: 'center', columnGap: 0.75, rowGap: 1 }}>
      <Tabs
        value={strategyGroup}
        variant="scrollable"
        scrollButtons="auto"
        onChange={(_, group: string) => {
          instruments.setStrategyGroup(group);
          setLocalStorageData(storedStrategyGroup, group);
        }}
        sx={{
          width: 340,
          ml: -1,
          '& .MuiTab-root': { px: '5.5px' },
          '& .MuiTabScrollButton-root': { width: 16 },
        }}
      >
        {strategies.map(({ value, label }) => (
          <Tab key={value} value={value} label={label} />
        ))}
      </Tabs>
      {uses.includes('hedge') && (
        <>
          <FormControlLabel
            label="Hedges"
            slotProps={{ typography: { variant: 'body2' } }}
            control={
              <Checkbox
                checked={hedgeFlag}
                onChange={(_, isHedged) => {
                  setHedgeFlag(isHedged);
                  keepHedgeFlag(isHedged, settings);
                }}
              />
            }
          />
          <NumberSelect
            label="Hedge Distance"
            value={hedgeDistance}
            options={upTo(HEDGE_STEPS, InstrumentIntervals[instrumentName] ?? 100)}
            disabled={!hedgeFlag}
            onChoose={(distance) => {
              setHedgeDistance(distance);
              setLocalStorageData(storedHedgeDistance, distance);
            }}
          />
        </>
      )}
      {/* What is typed for one underlying must not reach the next. */}
      {uses.includes('quantity') && <OrderQuantity key={instrumentName} />}
      {uses.includes('range') && (
        <NumberSelect
          label="Range"
          value={displayRowMultiplier}
          options={upTo(WIDEST_RANGE)}
          onChoose={(count) => {
            instruments.setDisplayRowMultiplier(count);
            setLocalStorageData(storedDisplayRowMultiplier, count);
          }}
        />
      )}
    </Stack>
  );
};
