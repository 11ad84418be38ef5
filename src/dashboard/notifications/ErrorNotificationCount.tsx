import Notifications from '@mui/icons-material/Notifications';
import Badge from '@mui/material/Badge';
import type { ReactNode } from 'react';
import { countErrorNotifications } from '../../model/page';
import { useStoredNotices } from './useStoredNotices';

const none = { all: 0, errors: 0, warnings: 0 };

/** Counts the stored notices on the bell, in the colour of the worst of them. */
export const ErrorNotificationCount = ({ children = <Notifications /> }: { children?: ReactNode }) => {
  const { value: count } = useStoredNotices(
    countErrorNotifications,
    none,
    'Failed to load notification count:',
  );
  const milder = count.warnings > 0 ? 'warning' : 'primary';
  return (
    <Badge
      badgeContent={count.all}
      max={99}
      color={count.errors > 0 ? 'error' : milder}
      slotProps={{ badge: { sx: { top: 2, right: -2, height: 15, minWidth: 15, px: 0.5, fontSize: 9 } } }}
      sx={{ mr: 1, verticalAlign: 'top' }}
    >
      {children}
    </Badge>
  );
};
