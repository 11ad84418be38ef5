import { debounce } from '../../marketdata';
import { useTimeStoreContext } from '../../model/page';

const COOLDOWN_MS = 5000;

type BusyFlag = { current: boolean };

/** Each flag has one release, because the streams of all accounts raise the same flags. */
const releases = new WeakMap<BusyFlag, ReturnType<typeof debounce>>();

const holdBusy = (flag: BusyFlag): void => {
  const release =
    releases.get(flag) ??
    debounce(() => {
      flag.current = false;
    }, COOLDOWN_MS);
  releases.set(flag, release);
  flag.current = true;
  release.ask();
};

/** Each function holds an engine back until five seconds after its last call, because positions are still moving. */
export const useExecutionCooldowns = () => {
  const { isDeltaExecutingRef, isExecutingSlRef } = useTimeStoreContext();
  return {
    triggerExecutionCooldown: () => holdBusy(isDeltaExecutingRef),
    triggerSLExecutionCooldown: () => holdBusy(isExecutingSlRef),
  };
};
