import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { ContactSupportDialog } from '../ContactSupportDialog';
import { reasonOf, UNKNOWN_FAILURE } from '../replies';

/** When a `watched` request fails, a notice says why and a dialog offers help. The caller still gets the failure. */
export const useFailureWatch = () => {
  const [isOpen, setOpen] = useState(false);
  const watched =
    <Input, Answer>(request: (input: Input) => Promise<Answer>) =>
    (input: Input): Promise<Answer> =>
      request(input).catch((failure) => {
        setOpen(true);
        enqueueSnackbar(reasonOf(failure) || UNKNOWN_FAILURE, { variant: 'error' });
        throw failure;
      });
  return { watched, supportDialog: <ContactSupportDialog open={isOpen} setOpen={setOpen} /> };
};

export type Watched = ReturnType<typeof useFailureWatch>['watched'];
