import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { type ComponentProps, useState } from 'react';
import { nameUnderWay } from '../../execution/page';
import { accountLabel, type BrokerAccount } from '../../model';
import { CommonDialog } from '../../ui/page';
import { type ArmedKind, holdersAmong, isAnythingOpen, nameArmed } from './countArmed';

export const underWayText = (cache: QueryClient): string => {
  const underWay = nameUnderWay(cache);
  return underWay && `Orders and exits are still under way (${underWay}).`;
};

/** What a trader has to know before something ends that watches his positions; empty when nothing does. */
export const endingText = (cache: QueryClient, kinds?: readonly ArmedKind[]): string => {
  const armed = isAnythingOpen(cache) && nameArmed(cache, kinds);
  const sentences = [armed && `Positions are open, and this ends ${armed}.`, !kinds && underWayText(cache)];
  return sentences.filter(Boolean).join(' ');
};

export const namesOf = (accounts: readonly BrokerAccount[]): string =>
  new Intl.ListFormat('en-GB').format(accounts.map(accountLabel));

/** What he has to know before accounts are disabled or deleted; empty when none of them holds a position. */
export const leftOpenText = (cache: QueryClient, accounts: readonly BrokerAccount[]): string => {
  const holders = namesOf(holdersAmong(cache, accounts));
  return holders
    ? `Positions are open at ${holders}, and no stop loss, limit or exit will close them any more.`
    : '';
};

/** What he has to know before an account copies at other strikes; empty when it holds nothing. */
export const shiftText = (cache: QueryClient, account: BrokerAccount): string =>
  holdersAmong(cache, [account]).length > 0
    ? 'Positions are open here. At another shift the exits of the primary no longer find them, and a reconcile trades them over.'
    : '';

interface Deed extends Pick<ComponentProps<typeof CommonDialog>, 'title' | 'confirmLabel'> {
  /** What he has to know, where that is not just all that ends. Nothing is asked where it is empty. */
  text?: string;
}

/**
 * Asks before something ends stop losses or rules that the trader did not ask to end. The question is the page's own:
 * one of the browser would halt the page, and with it the stop losses.
 */
export const useEndingQuestion = () => {
  const cache = useQueryClient();
  const [asked, setAsked] = useState<(Deed & { text: string; answer: (mayEnd: boolean) => void }) | null>(
    null,
  );

  /** Answers at once where nothing would end. */
  const mayEnd = async (deed: Deed): Promise<boolean> => {
    const text = deed.text ?? endingText(cache);
    if (!text) return true;
    const isMeant = await new Promise<boolean>((answer) => setAsked({ ...deed, text, answer }));
    setAsked(null);
    return isMeant;
  };

  const question = asked && (
    <CommonDialog
      open
      maxWidth="xs"
      title={asked.title}
      content={asked.text}
      confirmLabel={asked.confirmLabel}
      confirmColor="error"
      onConfirm={() => asked.answer(true)}
      onClose={() => asked.answer(false)}
    />
  );
  return { mayEnd, question };
};
