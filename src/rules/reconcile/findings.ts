import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { perPage, type TradingSymbol } from '../../model';

/** What an automatic pass has found out of line. */
export interface Finding {
  notice: string;
  /** What the trader can press, or what pressing would do. The notice adds the full stop. */
  advice?: string;
  /** The options that pressing would open against the last exit. No other account's advice may stand beside that. */
  undoes?: readonly TradingSymbol[];
  variant: 'warning' | 'error';
  /** The account's label. */
  brokerId: string;
  /** The orders that would correct the account, and what they would undo. If they change, the finding is news. */
  cure: string;
  isThere: () => boolean;
}

interface Findings {
  byAccount: Map<number, Finding[]>;
  /** The findings whose notice the trader has closed. */
  closed: WeakSet<Finding>;
  shown?: { key: SnackbarKey; findings: Finding[] };
  /** How many findings the last look has left. */
  left?: number;
  looking?: ReturnType<typeof setInterval>;
}

const LOOK_AGAIN_MS = 1000;

const findingsOf = perPage((): Findings => ({ byAccount: new Map(), closed: new WeakSet() }));

export const lastFindings = (cache: QueryClient, accountId: number): Finding[] =>
  findingsOf(cache).byAccount.get(accountId) ?? [];

/** Whether the trader has been told that pressing opens the option at this account against the last exit. */
export const isWarnedOf = (cache: QueryClient, accountId: number, tradingSymbol: TradingSymbol): boolean =>
  lastFindings(cache, accountId).some(({ undoes }) => undoes?.includes(tradingSymbol));

/** Replaces what the last pass has found at an account by what this one has found. Answers which findings are new. */
export const keepFindings = (cache: QueryClient, accountId: number, found: readonly Finding[]): Finding[] => {
  const last = lastFindings(cache, accountId);
  const known = ({ notice, cure }: Finding) =>
    last.find((finding) => finding.notice === notice && finding.cure === cure);
  const kept = found.filter(({ isThere }) => isThere()).map((finding) => known(finding) ?? finding);
  findingsOf(cache).byAccount.set(accountId, kept);
  return kept.filter((finding) => !last.includes(finding));
};

/** One advice for all accounts, since a press acts at each. A warning of what it would open comes first. */
const adviceOf = (findings: readonly Finding[]) => {
  const [warning, ...others] = findings.filter(({ undoes }) => undoes?.length);
  const advised = warning ?? findings.find(({ advice }) => advice);
  const names = others.length === 1 ? others[0]!.brokerId : `${others.length} other accounts`;
  return { advised, advice: `${advised?.advice}${others.length > 0 ? `, and likewise at ${names}` : ''}.` };
};

const noticeFor = ({ notice, brokerId }: Finding, accounts: string): string =>
  notice.replace(`for ${brokerId}`, () => `for ${accounts}`);

/** Groups findings that say the same, to share a sentence. One where pressing would undo an exit keeps its own. */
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

/** Draws one notice for all accounts, since standing notices leave others little room. */
const draw = (state: Findings): void => {
  const { byAccount, closed, shown } = state;
  const findings = [...byAccount.values()].flat().filter((finding) => !closed.has(finding));
  const isAnyGone = findings.length !== state.left;
  state.left = findings.length;
  if (shown && findings.length > 0 && findings.every((one) => shown.findings.includes(one))) {
    // While findings disappear the notice stays: what closes one account's positions soon closes the others', too.
    if (findings.length === shown.findings.length || isAnyGone) return;
  }
  state.shown = undefined;
  if (shown) closeSnackbar(shown.key);
  if (findings.length === 0) return;
  // The advice stands beside the first finding that it concerns, since the screen cuts the end of a long notice.
  const { advised, advice } = adviceOf(findings);
  const sentences = alike(findings).map((group) => {
    const notice = noticeFor(group[0]!, labelsOf(group));
    return group.some((finding) => finding === advised) ? `${notice} ${advice}` : notice;
  });
  const key = enqueueSnackbar(sentences.join(' · '), {
    variant: findings.some(({ variant }) => variant === 'error') ? 'error' : 'warning',
    brokerId: labelsOf(findings),
    persist: true,
    // The notice before this one may still be fading.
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
