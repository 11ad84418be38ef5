import { createElement, type ReactNode, useState } from 'react';
import { vi } from 'vitest';
import { diary } from '../days/diary';
import { isGone } from '../days/pageLife';

interface NoticeOptions {
  variant?: string;
  persist?: boolean;
  brokerId?: string;
  key?: unknown;
}

const board = vi.hoisted(() => ({
  /** The notices that stay until they are taken down. */
  standing: new Map<unknown, string>(),
  show: (_text: unknown, _options?: NoticeOptions): unknown => 0,
  Dashboard: (() => null) as () => ReactNode,
}));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: (text: unknown, options?: object) => board.show(text, options),
  closeSnackbar: (key?: unknown) => (key === undefined ? board.standing.clear() : board.standing.delete(key)),
}));
vi.mock('../../../app/frame/screens', async (original) => ({
  ...(await original<object>()),
  // That of the newest page: a mock outlives a reload.
  Dashboard: () => createElement(useState(() => board.Dashboard)[0]),
  FamilyActions: () => null,
}));
vi.mock('../../../app/frame/topBar/AppNav', () => ({ AppNav: () => null }));
vi.mock('../../../app/frame/footer/Footer', () => ({ Footer: () => null }));
vi.mock('../../../app/frame/footer/FloatingCommunityButton', () => ({ FloatingCommunityButton: () => null }));

/** The dashboard that the next page draws. */
export const showDashboard = (dashboard: () => ReactNode) => {
  board.Dashboard = dashboard;
};

/** They go with their page. */
export const forgetNotices = () => board.standing.clear();

/** What the trader reads, whichever page says it. */
export const watchNotices = () => {
  const alarms: string[] = [];
  board.show = (text, { variant, persist, brokerId, key = Math.random() } = {}) => {
    if (isGone()) return 0;
    diary.note(`notice ${variant}${persist ? ' (stays)' : ''} [${brokerId}] ${text}`);
    if (variant === 'error' || variant === 'warning') alarms.push(`${brokerId} ${text}`);
    if (persist) board.standing.set(key, `${brokerId} ${text}`);
    return key;
  };
  return {
    standing: () => [...board.standing.values()],
    /** Answers whether an error or a warning has said so since this call. */
    listen: () => {
      const { length } = alarms;
      return (...words: string[]) =>
        alarms.slice(length).some((text) => words.every((each) => text.includes(each)));
    },
  };
};
