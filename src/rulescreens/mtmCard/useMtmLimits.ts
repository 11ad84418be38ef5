import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { mtmKey } from '../../execution';
import { type LimitKind, type MtmQtyCode, mtmSlTargetKey } from '../../rules';
import {
  anchorsAt,
  changeMtmRecord,
  clearMtmLimit,
  levelRefusal,
  mtmForLevels,
  mtmSettingOf,
  useSaveMtmLimits,
} from '../../rules/page';
import { readLevel } from './mtmLimits';

/** The actions that change the stop loss and the target on an account's MTM. */
export const useMtmLimits = (accountId: number) => {
  const cache = useQueryClient();
  /** The MTM at this moment, because a level is saved seconds after it was typed. */
  const currentMtm = () => mtmForLevels(cache.getQueryData(mtmKey(accountId)));
  const save = useSaveMtmLimits();

  const clear = async (kind: LimitKind): Promise<boolean> => {
    const isSaved = await save({ [mtmSettingOf[kind]]: null }, kind);
    if (isSaved) clearMtmLimit(cache, kind);
    return isSaved;
  };

  /** Sets the level that the text names, or none for an empty text. */
  const saveLevel = async (kind: LimitKind, text: string): Promise<'saved' | 'failed' | 'refused'> => {
    if (text.trim() === '') return (await clear(kind)) ? 'saved' : 'failed';
    const level = readLevel(text);
    const mtm = currentMtm();
    const refusal = levelRefusal(kind, level ?? Number.NaN, mtm);
    if (level === undefined || refusal) {
      enqueueSnackbar(refusal, { variant: 'error' });
      return 'refused';
    }
    if (!(await save({ [mtmSettingOf[kind]]: level }, kind))) return 'failed';
    const anchors = kind === 'SL' ? anchorsAt(mtm) : {};
    changeMtmRecord(cache, kind, { value: String(level), isManual: true, ...anchors });
    return 'saved';
  };

  const chooseCode = (kind: LimitKind, qty: MtmQtyCode) =>
    changeMtmRecord(cache, kind, { isManual: true, qty });

  const toggleTrailing = () => {
    const mtm = currentMtm();
    const trailing = !cache.getQueryData(mtmSlTargetKey('SL'))?.trailing;
    changeMtmRecord(cache, 'SL', { trailing, ...anchorsAt(mtm) });
  };

  return { saveLevel, chooseCode, toggleTrailing };
};
