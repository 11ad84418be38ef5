import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { noteChange, openLedger } from '../../execution/underway';
import { perPage, setting, userSettingsKey } from '../../model';
import { keptEndedLive } from '../storedKeys';
import { isAnythingOpen, nameArmed } from './countArmed';
import { endingText, underWayText } from './endingTexts';

/** What the switch to paper trading ends. The family accounts' own limits stay: the account service keeps them. */
const ENDED = ['stopLosses', 'targets', 'mtmLimits', 'atmLimits', 'rules', 'scheduledExits'] as const;

/** What a trader has to know before he switches to paper trading; empty when nothing watches his positions. */
export const toPaperText = (cache: QueryClient): string => {
  const haveLimits = isAnythingOpen(cache) && nameArmed(cache, ['accountLimits']);
  const sentences = [
    endingText(cache, ENDED),
    haveLimits && "The family accounts' own limits do not act while you trade on paper.",
    underWayText(cache),
  ];
  return sentences.filter(Boolean).join(' ');
};

/** What open positions lose by the switch: "1 stop loss and 1 MTM limit". */
export const endedByPaper = (cache: QueryClient): string =>
  isAnythingOpen(cache) ? nameArmed(cache, ENDED) : '';

/** What the switch has ended, until the trader has closed the notice of it. */
const endedLive = perPage(() => ({ names: '' }));

/** Makes the next live page of this user name what has ended, whenever that page comes. */
export const tellWhenLive = (cache: QueryClient, names: string): void => {
  const ended = endedLive(cache);
  ended.names = [ended.names, names].filter(Boolean).join(', ');
  noteChange(cache);
};

/** Names what the switch to paper trading has ended. Has to be called when a page begins to trade. */
export const tellWhatPaperEnded = (cache: QueryClient): void => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return;
  const ended = endedLive(cache);
  const names = openLedger(cache, keptEndedLive, () => ended.names);
  if (!names) return;
  ended.names = names;
  const notice = `The switch to paper trading has ended ${names}. Please set again what your open positions need`;
  const onClose = () => {
    ended.names = '';
    noteChange(cache);
  };
  enqueueSnackbar(notice, { variant: 'warning', persist: true, onClose });
};
