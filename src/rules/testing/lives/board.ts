import { type ComponentType, createElement, lazy, useState } from 'react';
import { vi } from 'vitest';
import { pause } from '../../../model';
import { diary } from '../common/diary';
import { isGone } from '../common/pageLife';

export interface Notice {
  key: unknown;
  variant: string;
  /** The account that the notice is about; empty when it is about none. */
  brokerId: string;
  text: string;
  /** The notice stays until it is taken down. */
  persist: boolean;
}

/** Whoever follows what the trader reads. */
export interface Reader {
  shown?(notice: Notice): void;
  closed?(notice: Notice): void;
}

/** The screens that the program loads only when it shows them. */
export interface Screens {
  Dashboard: ComponentType;
  FamilyActions: ComponentType;
  /** The screen that a start at "/" shows first. */
  Home: ComponentType;
}

const LATE_MS = 500;

const board = vi.hoisted(() => ({
  /** The notices that stay until they are taken down. */
  standing: new Map<unknown, Notice>(),
  show: (_text: unknown, _options?: Partial<Notice>): unknown => 0,
  close: (_key?: unknown): void => {},
  screens: {} as Screens,
}));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: (text: unknown, options?: object) => board.show(text, options),
  closeSnackbar: (key?: unknown) => board.close(key),
}));
vi.mock('../../../app/frame/screens', async (original) => ({
  ...(await original<object>()),
  // The screens of the newest page, because a mock outlives a reload.
  Dashboard: () => createElement(useState(() => board.screens.Dashboard)[0]),
  FamilyActions: () => createElement(useState(() => board.screens.FamilyActions)[0]),
  Home: () => createElement(useState(() => board.screens.Home)[0]),
}));
// The trader's own dashboard is used, without the parts that only draw.
vi.mock('../../../dashboard/BooksArea', () => ({ BooksArea: () => null }));
vi.mock('../../../dashboard/RulesArea', () => ({ RulesArea: () => null }));
vi.mock('../../../dashboard/StrategyPanel', () => ({ StrategyPanel: () => null }));
vi.mock('../../../dashboard/settingsBar/DashboardSettingsBar', () => ({ DashboardSettingsBar: () => null }));
vi.mock('../../../app/frame/topBar/AppNav', () => ({ AppNav: () => null }));
vi.mock('../../../app/frame/footer/Footer', () => ({ Footer: () => null }));
vi.mock('../../../app/frame/footer/FloatingCommunityButton', () => ({ FloatingCommunityButton: () => null }));

/** Sets the screens that the next page loads, one of them later than the others. */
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

/** Notices go with their page. */
export const forgetNotices = () => board.close();

/** Follows what the trader reads, whichever page says it. */
export const watchNotices = ({ shown, closed }: Reader = {}) => {
  const alarms: string[] = [];
  const textOf = ({ brokerId, text }: Notice) => `${brokerId} ${text}`;
  board.show = (text, { variant = '', persist = false, brokerId = '', key = Math.random() } = {}) => {
    if (isGone()) return 0;
    const notice = { key, variant, brokerId, text: String(text), persist };
    diary.note(`notice ${variant}${persist ? ' (stays)' : ''} [${brokerId}] ${text}`);
    if (variant === 'error' || variant === 'warning') alarms.push(textOf(notice));
    if (persist) board.standing.set(key, notice);
    shown?.(notice);
    return key;
  };
  board.close = (key) => {
    for (const notice of board.standing.values()) {
      if (key !== undefined && notice.key !== key) continue;
      board.standing.delete(notice.key);
      closed?.(notice);
    }
  };
  return {
    standing: () => [...board.standing.values()].map(textOf),
    /** The returned function says whether an error or a warning with these words has come since this call. */
    listen: () => {
      const { length } = alarms;
      return (...words: string[]) =>
        alarms.slice(length).some((text) => words.every((each) => text.includes(each)));
    },
  };
};
