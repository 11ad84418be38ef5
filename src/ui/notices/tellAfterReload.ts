import { enqueueSnackbar, type OptionsObject } from 'notistack';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'noticesAfterReload';

type Notice = [text: string, options: OptionsObject];

const notices = (): Notice[] => JSON.parse(sessionStorage.getItem(ENTRY) ?? '[]');

/** For a page that is about to go, and its notices with it: the next one shows this. */
export const tellAfterReload = (...notice: Notice): void =>
  sessionStorage.setItem(ENTRY, JSON.stringify([...notices(), notice]));

export const showNoticesOfLastPage = (): void => {
  for (const notice of notices()) enqueueSnackbar(...notice);
  sessionStorage.removeItem(ENTRY);
};
