import { useQueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { isBehind, untilCaughtUp } from '../../marketdata/page';
import { clockText, now, setting, userSettingsKey } from '../../model';
import { scheduledExits, useExitShare, useScheduledExit } from '../../rules/page';
import { tellAfterReload, tellUntilClosed } from '../../ui/page';
import { usePause } from '../positions/usePause';
import {
  isDue,
  isOfAnotherDay,
  PERCENTAGES,
  type Percentage,
  type Schedules,
  scheduledText,
} from './schedules';

const lasting = { variant: 'warning', persist: true } as const;
/** Key of the notice that the last page has left. This page closes it once nothing is open. */
const ENDED_BY_RELOAD = 'scheduled exits ended by a reload';

/** Milliseconds between looks at the clock: one long timer would miss a clock that is set, or a machine that slept. */
const LOOK_AGAIN = 100;
/** Seconds in which a second press does not count, however soon or late the brokers answer the first. */
const PAUSE = 1;

/** After an exit, the buttons are off for a moment. Then a press only brings a notice, until the delay ends. */
const useExitDelay = (name: string) => {
  const cache = useQueryClient();
  const delay = usePause(`${name}, delayed`);
  const moment = usePause(name);
  const seconds = () => setting(cache.getQueryData(userSettingsKey), 'order_action_cooldown');

  /** Answers whether the press counts. If so, it holds back the presses after it. */
  const begin = (button: string): boolean => {
    if (delay.begin(seconds())) return moment.begin(PAUSE);
    const reason = `"Order Action Delay(s)" holds it back for ${seconds()} s after an exit.`;
    enqueueSnackbar(`"${button}" was not carried out: ${reason}`, { variant: 'warning' });
    return false;
  };
  const restart = () => {
    for (const pause of [delay, moment]) pause.end();
    delay.begin(seconds());
    moment.begin(PAUSE);
  };
  return { isOff: moment.isPaused, isRunning: delay.isPaused, begin, restart };
};

/** Exits shares of all positions, at a press or at a time of the day. */
export const useTimedExits = () => {
  const cache = useQueryClient();
  const exitShare = useExitShare();
  const exitAsScheduled = useScheduledExit();
  const afterAny = useExitDelay('exit of a share');
  /** Only its own last press holds back "Exit 100%": an exit of a part must not delay an exit of everything. */
  const afterWhole = useExitDelay('exit of everything');
  const [schedules, setSchedules] = useState<Schedules>({});
  /** The schedules as they are at this moment, also before they are drawn: an exit ends at once with its schedule. */
  const standing = useRef<Schedules>({});
  const keep = (present: Schedules) => {
    standing.current = present;
    setSchedules(present);
  };
  const schedule = (percentage: Percentage, due: number | undefined) =>
    keep({ ...standing.current, [percentage]: due });

  const termsOf = (percentage: Percentage, note = '') => ({
    logContext: { message: `Exit ${percentage}% ${note}`, executedAt: now() },
    exitQty: percentage / 100,
  });

  const endThoseOfAnotherDay = () => {
    const isOver = ([, due]: [string, number | undefined]) => due !== undefined && isOfAnotherDay(due);
    const all = Object.entries(standing.current);
    const over: Schedules = Object.fromEntries(all.filter(isOver));
    if (!scheduledText(over)) return;
    keep(Object.fromEntries(all.filter((each) => !isOver(each))));
    const notice = `These scheduled exits have ended with their day: ${scheduledText(over)}. What they have not closed is still open`;
    enqueueSnackbar(notice, lasting);
  };

  const exitWhatIsDue = useEffectEvent(() => {
    endThoseOfAnotherDay();
    const hasBegun = PERCENTAGES.some((percentage) => {
      const due = standing.current[percentage];
      if (!due || !isDue(due)) return false;
      const isWanted = () => standing.current[percentage] === due;
      return exitAsScheduled({
        ...termsOf(percentage, `(scheduled for ${clockText(due)})`),
        name: `the time of "Exit ${percentage}%"`,
        isWanted,
        end: () => isWanted() && schedule(percentage, undefined),
      });
    });
    if (hasBegun) afterAny.restart();
  });
  const count = Object.values(schedules).filter(Boolean).length;
  useEffect(() => {
    scheduledExits(cache).count = count;
    return () => {
      scheduledExits(cache).count = 0;
    };
  }, [cache, count]);
  const isAnyScheduled = count > 0;
  useEffect(() => {
    if (!isAnyScheduled) return;
    let isWaiting = false;
    const look = async () => {
      if (isWaiting) return;
      isWaiting = true;
      if (isBehind()) await untilCaughtUp();
      isWaiting = false;
      exitWhatIsDue();
    };
    const timer = setInterval(() => void look(), LOOK_AGAIN);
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
  // Signing out leaves the dashboard, and at once the page is loaded anew. The notice has to outlast that.
  const tellLeft = useEffectEvent(() => {
    if (scheduled) tellUntilClosed(`Scheduled exits have ended with the dashboard: ${scheduled}`, 'warning');
  });
  useEffect(
    () => () => {
      tellLeft();
      standing.current = {};
    },
    [],
  );

  return {
    schedules,
    schedule,
    dropAll: () => {
      closeSnackbar(ENDED_BY_RELOAD);
      const notice = `Scheduled exits have ended, as the primary account was flat: ${scheduled}`;
      if (scheduled) enqueueSnackbar(notice, lasting);
      keep({});
    },
    isOff: (percentage: Percentage) => (percentage === 100 ? afterWhole : afterAny).isOff,
    isCoolingDown: afterAny.isRunning,
    press: (percentage: Percentage) => {
      const isWhole = percentage === 100;
      if (!(isWhole ? afterWhole : afterAny).begin(`Exit ${percentage}%`)) return;
      if (isWhole) afterAny.restart();
      schedule(percentage, undefined);
      void exitShare(termsOf(percentage));
    },
  };
};
