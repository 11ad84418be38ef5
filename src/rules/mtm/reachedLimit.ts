import { isValidValue } from '../../model';
import type { LimitKind, MtmQtyCode, MtmSlTargetRecord } from '../records';

export interface ReachedLimit {
  kind: LimitKind;
  code: MtmQtyCode;
  fraction: string;
  letter: string;
  /** All positions are closed in full: nothing is left for any rule to watch. */
  isFullExit: boolean;
}

/** The limit that the MTM has reached, the stop loss first. An MTM of 0 is one that is not known. */
export const reachedLimit = (
  mtm: number,
  sl: MtmSlTargetRecord | undefined,
  target: MtmSlTargetRecord | undefined,
): ReachedLimit | undefined => {
  const isSet = (record: MtmSlTargetRecord | undefined) => mtm !== 0 && isValidValue(record?.value);
  const isStopped = isSet(sl) && mtm <= Number(sl?.value);
  const kind = isStopped ? 'SL' : isSet(target) && mtm >= Number(target?.value) ? 'Target' : undefined;
  if (!kind) return undefined;

  const code = (kind === 'SL' ? sl : target)?.qty || '1';
  const [fraction = '1', letter = ''] = code.split(' ');
  return { kind, code, fraction, letter, isFullExit: fraction === '1' && (letter === '' || letter === 'E') };
};
