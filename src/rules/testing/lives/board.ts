import { type ComponentType, createElement, lazy, useState } from 'react';
import { vi } from 'vitest';
import { pause } from '../../../model';
import { diary } from '../days/diary';
import { isGone } from '../days/pageLife';

interface NoticeOptions {
  variant?: string;
  persist?: boolean;
  brokerId?: string;
  key?: unknown;
}

/** What the program loads when it shows it. */
export interface Screens {
  Dashboard: ComponentType;
  FamilyActions: ComponentType;
  /** Where a start at "/" comes by. */
  Home: ComponentType;
}

const LATE_MS = 500;

const board = vi.hoisted(() => ({
  /** The notices that stay until they are taken down. */
  standing: new Map<unknown, string>(),
  show: (_text: unknown, _options?: NoticeOptions): unknown => 0,
  screens: {} as Screens,
}));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: (text: unknown, options?: object) => board.show(text, options),
  closeSnackbar: (key?: unknown) => (key === undefined ? board.standing.clear() : board.standing.delete(key)),
}));
vi.mock('../../../app/frame/screens', async (original) => ({
  ...(await original<object>()),
  // Those of the newest page: a mock outlives a reload.
  Dashboard: () => createElement(useState(() => board.screens.Dashboard)[0]),
  FamilyActions: () => createElement(useState(() => board.screens.FamilyActions)[0]),
  Home: () => createElement(useState(() => board.screens.Home)[0]),
}));
vi.mock('../../../app/frame/topBar/AppNav', () => ({ AppNav: () => null }));
vi.mock('../../../app/frame/footer/Footer', () => ({ Footer: () => null }));
vi.mock('../../../app/frame/footer/FloatingCommunityButton', () => ({ FloatingCommunityButton: () => null }));

/** What the next page loads, one of them later than the other. */
export const showScreens = ({ Dashboard, FamilyActions, Home }: Screens, late: keyof Screens) => {
  const load = (name: keyof Screens, screen: ComponentType) =>
    lazy(async () => {
      if (name === late) await pause(LATE_MS);
      return { default: screen };
    });
  board.screens = {
    Dashboard: load('Dashboard', Dashboard),
    FamilyActions: load('FamilyActions', FamilyActions),
    Home: load('Home', Home),
  };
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
