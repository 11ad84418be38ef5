import { useQueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { clockText, now, setting, userSettingsKey } from '../../model';
import { useExitShare } from '../../rules/page';
import { tellAfterReload } from '../../ui/page';
import { usePause } from '../positions/usePause';
import { PERCENTAGES, type Percentage, type Schedules, scheduledText } from './schedules';

const lasting = { variant: 'warning', persist: true } as const;
/** The notice of the page before, which goes once nothing is open. */
const ENDED_BY_RELOAD = 'scheduled exits ended by a reload';

/** The clock is asked again and again: it may be set, or the machine may have slept. */
const LOOK_AGAIN = 100;
/** Seconds in which a second press does not count, however soon or late the brokers answer the first. */
const PAUSE = 1;

/** Exits shares of all positions, at a press or at a time of the day. */
export const useTimedExits = () => {
  const cache = useQueryClient();
  const exitShare = useExitShare();
  const cooldown = usePause('timed exit');
  const pressed = usePause('exit of a share');
  const [schedules, setSchedules] = useState<Schedules>({});
  const schedule = (percentage: Percentage, due: number | undefined) =>
    setSchedules((present) => ({ ...present, [percentage]: due }));

  const exit = (percentage: Percentage, note = '') => {
    const seconds = setting(cache.getQueryData(userSettingsKey), 'order_action_cooldown');
    if (!cooldown.begin(seconds) || !pressed.begin(PAUSE)) return;
    const logContext = { message: `Exit ${percentage}% ${note}`, executedAt: now() };
    void exitShare({ logContext, exitQty: percentage / 100 });
  };

  const exitWhatIsDue = useEffectEvent(() => {
    const percentage = PERCENTAGES.find((each) => (schedules[each] ?? Number.NaN) <= now());
    if (!percentage) return;
    const note = `(scheduled for ${clockText(schedules[percentage]!)})`;
    // At once: the next look must not find it again.
    flushSync(() => schedule(percentage, undefined));
    // These are against a second press, and hold no scheduled exit back.
    for (const against of [cooldown, pressed]) against.end();
    exit(percentage, note);
  });
  const isAnyScheduled = Object.values(schedules).some(Boolean);
  useEffect(() => {
    if (!isAnyScheduled) return;
    const timer = setInterval(() => exitWhatIsDue(), LOOK_AGAIN);
    return () => clearInterval(timer);
  }, [isAnyScheduled]);

  const scheduled = scheduledText(schedules);
  useEffect(() => {
    if (!scheduled) return;
    const notice = `These scheduled exits have ended with the reload: ${scheduled}`;
    const tell = () => tellAfterReload(notice, { ...lasting, key: ENDED_BY_RELOAD });
    addEventListener('pagehide', tell);
    return () => removeEventListener('pagehide', tell);
  }, [scheduled]);
  const tellLeft = useEffectEvent(() => {
    if (scheduled) enqueueSnackbar(`Scheduled exits have ended with the dashboard: ${scheduled}`, lasting);
  });
  useEffect(() => () => tellLeft(), []);

  return {
    schedules,
    schedule,
    dropAll: () => {
      closeSnackbar(ENDED_BY_RELOAD);
      if (scheduled) enqueueSnackbar(`Nothing is open: scheduled exits have ended: ${scheduled}`, lasting);
      setSchedules({});
    },
    isExiting: pressed.isPaused,
    isCoolingDown: cooldown.isPaused,
    press: (percentage: Percentage) => {
      schedule(percentage, undefined);
      exit(percentage);
    },
  };
};
