import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { perPage, type TradingSymbol } from '../../model';

/** What an automatic pass has found out of line. */
export interface Finding {
  notice: string;
  /** What to press, or what that would do. Its full stop comes with the notice. */
  advice?: string;
  /** What pressing would open against the last exit: then no other account's advice may stand beside it. */
  undoes?: readonly TradingSymbol[];
  variant: 'warning' | 'error';
  /** The account's label. */
  brokerId: string;
  /** The orders that would mend it, and what they would undo: with others it is news. */
  cure: string;
  isThere: () => boolean;
}

interface Findings {
  byAccount: Map<number, Finding[]>;
  /** Those whose notice the trader has closed. */
  closed: WeakSet<Finding>;
  shown?: { key: SnackbarKey; findings: Finding[] };
  /** How many the last look has left. */
  left?: number;
  looking?: ReturnType<typeof setInterval>;
}

const LOOK_AGAIN_MS = 1000;

const findingsOf = perPage((): Findings => ({ byAccount: new Map(), closed: new WeakSet() }));

export const lastFindings = (cache: QueryClient, accountId: number): Finding[] =>
  findingsOf(cache).byAccount.get(accountId) ?? [];

/** Whether he has been told that pressing opens the option there against the last exit. */
export const isWarnedOf = (cache: QueryClient, accountId: number, tradingSymbol: TradingSymbol): boolean =>
  lastFindings(cache, accountId).some(({ undoes }) => undoes?.includes(tradingSymbol));

/** Takes what a pass has found at an account in place of what the last one has. Answers what is news. */
export const keepFindings = (cache: QueryClient, accountId: number, found: readonly Finding[]): Finding[] => {
  const last = lastFindings(cache, accountId);
  const known = ({ notice, cure }: Finding) =>
    last.find((finding) => finding.notice === notice && finding.cure === cure);
  const kept = found.filter(({ isThere }) => isThere()).map((finding) => known(finding) ?? finding);
  findingsOf(cache).byAccount.set(accountId, kept);
  return kept.filter((finding) => !last.includes(finding));
};

/** One press helps all accounts, or opens something at each of them. */
const adviceOf = (findings: readonly Finding[]) => {
  const [warning, ...others] = findings.filter(({ undoes }) => undoes?.length);
  const advised = warning ?? findings.find(({ advice }) => advice);
  const names = others.length === 1 ? others[0]!.brokerId : `${others.length} other accounts`;
  return { advised, advice: `${advised?.advice}${others.length > 0 ? `, and likewise at ${names}` : ''}.` };
};

const noticeFor = ({ notice, brokerId }: Finding, accounts: string): string =>
  notice.replace(`for ${brokerId}`, () => `for ${accounts}`);

/** Accounts of which the same is said share a sentence, but for what pressing would undo at one of them. */
const alike = (findings: readonly Finding[]): Finding[][] => {
  const groups = new Map<string, Finding[]>();
  for (const finding of findings) {
    const said = finding.undoes?.length ? finding.notice : noticeFor(finding, '');
    groups.set(said, [...(groups.get(said) ?? []), finding]);
  }
  return [...groups.values()];
};

const labelsOf = (findings: readonly Finding[]): string =>
  [...new Set(findings.map(({ brokerId }) => brokerId))].join(', ');

/** One notice for all accounts: standing notices leave the others little room. */
const draw = (state: Findings): void => {
  const { byAccount, closed, shown } = state;
  const findings = [...byAccount.values()].flat().filter((finding) => !closed.has(finding));
  const isAnyGone = findings.length !== state.left;
  state.left = findings.length;
  if (shown && findings.length > 0 && findings.every((one) => shown.findings.includes(one))) {
    // What closes one account's positions closes those of the others as well, a moment later.
    if (findings.length === shown.findings.length || isAnyGone) return;
  }
  state.shown = undefined;
  if (shown) closeSnackbar(shown.key);
  if (findings.length === 0) return;
  // It is told with the first: the screen cuts the end of a long notice.
  const { advised, advice } = adviceOf(findings);
  const sentences = alike(findings).map((group) => {
    const notice = noticeFor(group[0]!, labelsOf(group));
    return group.some((finding) => finding === advised) ? `${notice} ${advice}` : notice;
  });
  const key = enqueueSnackbar(sentences.join(' · '), {
    variant: findings.some(({ variant }) => variant === 'error') ? 'error' : 'warning',
    brokerId: labelsOf(findings),
    persist: true,
    // The one before may still be fading.
    preventDuplicate: false,
    onClose: () => {
      if (state.shown?.key !== key) return;
      for (const finding of findings) closed.add(finding);
      state.shown = undefined;
    },
  });
  state.shown = { key, findings };
};

/** Shows what the passes have found, until it is gone or the trader closes the notice. */
export const showFindings = (cache: QueryClient): void => {
  const state = findingsOf(cache);
  const look = () => {
    for (const [accountId, findings] of state.byAccount) {
      const left = findings.filter(({ isThere }) => isThere());
      if (left.length > 0) state.byAccount.set(accountId, left);
      else state.byAccount.delete(accountId);
    }
    draw(state);
    if (state.byAccount.size > 0) return;
    clearInterval(state.looking);
    state.looking = undefined;
  };
  state.looking ??= setInterval(look, LOOK_AGAIN_MS);
  look();
};
