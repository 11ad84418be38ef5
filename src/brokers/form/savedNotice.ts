import { enqueueSnackbar } from 'notistack';

export const notifySaved = (word: 'Edited' | 'Saved'): void => {
  enqueueSnackbar(`Credential ${word} Successfully`, { variant: 'success' });
};
