import { Suspense } from 'react';
import { ContactSupportDialog } from '../screens';

/** The support dialog; its code is loaded when it first opens. */
export const SupportDialog = (props: { open: boolean; setOpen: (open: boolean) => void }) =>
  props.open && (
    <Suspense>
      <ContactSupportDialog {...props} />
    </Suspense>
  );
