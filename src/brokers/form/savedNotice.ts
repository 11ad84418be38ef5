import { enqueueSnackbar } from 'notistack';

export const notifySaved = (word: 'Edited' | 'Saved'): void => {
  enqueueSnackbar(`Credential ${word} Successfully, Please refresh the page to use the new credentials.`, {
    variant: 'success',
  });
};
