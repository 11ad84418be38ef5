import { useTimeStoreContext } from '../../model/page';

const COOLDOWN_MS = 5000;

type BusyFlag = { current: boolean };

/** One timer per flag: the streams of all accounts raise the same flags. */
const releases = new WeakMap<BusyFlag, ReturnType<typeof setTimeout>>();

const holdBusy = (flag: BusyFlag): void => {
  clearTimeout(releases.get(flag));
  flag.current = true;
  const release = () => {
    flag.current = false;
  };
  releases.set(flag, setTimeout(release, COOLDOWN_MS));
};

/** Each keeps an engine from acting until five seconds after the last call: positions are still moving. */
export const useExecutionCooldowns = () => {
  const { isDeltaExecutingRef, isExecutingSlRef } = useTimeStoreContext();
  return {
    triggerExecutionCooldown: () => holdBusy(isDeltaExecutingRef),
    triggerSLExecutionCooldown: () => holdBusy(isExecutingSlRef),
  };
};
