import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';

/** The notice that prices are missing. It stays until it is taken down: without prices no stop fires. */
export const createStandingNotice = () => {
  let standing: SnackbarKey | undefined;
  const takeDown = (): void => {
    if (standing !== undefined) closeSnackbar(standing);
    standing = undefined;
  };
  return {
    show: (text: string, brokerId: string): void => {
      takeDown();
      // The one before may still be fading, and would count as this one's double.
      standing = enqueueSnackbar(text, {
        variant: 'error',
        brokerId,
        persist: true,
        preventDuplicate: false,
      });
    },
    isUp: (): boolean => standing !== undefined,
    takeDown,
  };
};
