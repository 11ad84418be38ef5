import AccessTime from '@mui/icons-material/AccessTime';
import Button from '@mui/material/Button';
import ButtonGroup from '@mui/material/ButtonGroup';
import CircularProgress from '@mui/material/CircularProgress';
import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import { enqueueSnackbar } from 'notistack';
import { type FormEvent, useState } from 'react';
import { clockText, timeToday } from '../../model';
import { useCancelAllOrder, useIsExitTriggred, useWhenFlat } from '../../rules/page';
import { TimeField } from '../../ui/page';
import { steadyButton } from '../steadyButton';
import { firstTimes, isDue, PERCENTAGES, type Percentage, refusalOf } from './schedules';
import { useTimedExits } from './useTimedExits';

const labelOf = (percentage: Percentage, due: number | undefined): string =>
  due ? `Exit ${percentage}% at ${clockText(due).slice(0, 8)}` : `Exit ${percentage}%`;

/** Exits shares of all positions, at once or at a time of the day, and cancels all open orders. */
export const TimeBasedExitAll = () => {
  const exits = useTimedExits();
  const cancelAll = useCancelAllOrder(false);
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const [times, setTimes] = useState(firstTimes);
  const [picker, setPicker] = useState<{ percentage: Percentage; anchor: HTMLElement }>();
  useWhenFlat(
    ({ netQuantity }) => netQuantity !== 0,
    () => {
      exits.dropAll();
      setPicker(undefined);
    },
  );

  const schedule = (percentage: Percentage, due: number | undefined) => {
    exits.schedule(percentage, due);
    setPicker(undefined);
  };
  const setTime = (event: FormEvent, percentage: Percentage) => {
    event.preventDefault();
    const refusal = refusalOf(percentage, times[percentage], exits.schedules);
    if (refusal) enqueueSnackbar(refusal, { variant: 'error' });
    else schedule(percentage, timeToday(times[percentage]));
  };

  const isHeldBack = (percentage: Percentage) => isExitTriggred || exits.isOff(percentage);
  return (
    <Stack direction="row" sx={{ gap: 0.75, '& .MuiButton-root': { height: 28 } }}>
      {PERCENTAGES.map((percentage) => (
        <ButtonGroup key={percentage} size="small" color="error" variant="outlined">
          <Button
            disabled={isHeldBack(percentage)}
            onClick={() => exits.press(percentage)}
            sx={steadyButton(76)}
          >
            {labelOf(percentage, exits.schedules[percentage])}
          </Button>
          <Button
            aria-label={`Schedule Exit ${percentage}%`}
            variant={exits.schedules[percentage] ? 'contained' : 'outlined'}
            // The trader can also cancel a scheduled exit while it is being tried.
            disabled={!isDue(exits.schedules[percentage]) && (isHeldBack(percentage) || exits.isCoolingDown)}
            onClick={({ currentTarget }) => setPicker({ percentage, anchor: currentTarget })}
            sx={{ px: 0, '&.MuiButtonGroup-grouped': { minWidth: 26 } }}
          >
            <AccessTime sx={{ fontSize: 16 }} />
          </Button>
        </ButtonGroup>
      ))}
      <Button
        size="small"
        variant="outlined"
        loading={cancelAll.isPending}
        loadingIndicator={<CircularProgress aria-label="Please wait" color="inherit" size={16} />}
        onClick={() => cancelAll.mutate()}
      >
        Cancel All
      </Button>
      {picker && (
        <Popover
          open
          anchorEl={picker.anchor}
          onClose={() => setPicker(undefined)}
          anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
          transformOrigin={{ vertical: -4, horizontal: 'right' }}
          disableScrollLock
        >
          <Stack
            component="form"
            direction="row"
            onSubmit={(event) => setTime(event, picker.percentage)}
            sx={{ alignItems: 'center', gap: 1, p: 1.5 }}
          >
            <TimeField
              autoFocus
              label={`Exit ${picker.percentage}% Time`}
              value={times[picker.percentage]}
              onChange={(time) => setTimes({ ...times, [picker.percentage]: time })}
              width={128}
            />
            <Button type="submit" size="small" variant="contained">
              Set Time
            </Button>
            {exits.schedules[picker.percentage] && (
              <Button size="small" variant="outlined" onClick={() => schedule(picker.percentage, undefined)}>
                Cancel
              </Button>
            )}
          </Stack>
        </Popover>
      )}
    </Stack>
  );
};
