import { lazy, Suspense } from 'react';
import { ChildWindow } from '../../ui/page';

const MtmHistoryCard = lazy(async () => ({ default: (await import('./MtmHistoryCard')).MtmHistoryCard }));

/** The day's MTM, in a window that the page opens in a plain browser. */
export const MTMHistory = ({ open, setOpen }: { open: boolean; setOpen: (isOpen: boolean) => void }) =>
  open && (
    <ChildWindow title="MTM History" width={700} height={500} onClose={() => setOpen(false)}>
      <Suspense>
        <MtmHistoryCard />
      </Suspense>
    </ChildWindow>
  );
