import CheckCircleOutlined from '@mui/icons-material/CheckCircleOutlined';
import Refresh from '@mui/icons-material/Refresh';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Table from '@mui/material/Table';
import TableBody from '@mui/material/TableBody';
import TableCell from '@mui/material/TableCell';
import TableContainer from '@mui/material/TableContainer';
import TableHead from '@mui/material/TableHead';
import TablePagination from '@mui/material/TablePagination';
import TableRow from '@mui/material/TableRow';
import Tooltip from '@mui/material/Tooltip';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';
import type { ErrorNotification } from '../../model';
import { loadErrorNotifications } from '../../model/page';
import { filterNotices, type NoticeKind } from './filterNotices';
import { KindButtons, SearchField } from './NoticeFilters';
import { NoticeRow } from './NoticeRow';
import { useStoredNotices } from './useStoredNotices';

const COPIED_MARK_MS = 2000;

const columnWidths = {
  'Date & Time': 140,
  Severity: 120,
  Broker: 160,
  'Notification Message': undefined,
  Action: 64,
};

/** Copies a notice, and marks its row for a moment once the clipboard has taken it. */
const useCopyNotice = () => {
  const [mark, setMark] = useState<{ id: number }>();
  useEffect(() => {
    if (!mark) return;
    const timer = setTimeout(() => setMark(undefined), COPIED_MARK_MS);
    return () => clearTimeout(timer);
  }, [mark]);

  const copy = async ({ id, brokerId, message }: ErrorNotification) => {
    try {
      await navigator.clipboard.writeText(brokerId ? `[${brokerId}] ${message}` : message);
      setMark({ id });
      enqueueSnackbar('Notification copied to clipboard', { variant: 'info' });
    } catch (failure) {
      console.error('Failed to copy the notification:', failure);
      enqueueSnackbar('The notification could not be copied.', { variant: 'error' });
    }
  };
  return { copiedId: mark?.id, copy };
};

/** Says why the table is empty. Says nothing while the log is still being read, because a long one takes a moment. */
const whyNoRows = ({ value, isLoading }: { value: ErrorNotification[]; isLoading: boolean }) => {
  if (value.length > 0) return 'No notifications match your current filter.';
  return isLoading ? undefined : 'No notifications logged in IndexedDB yet.';
};

const NoticeTable = ({ rows, whyEmpty }: { rows: ErrorNotification[]; whyEmpty?: string }) => {
  const { copiedId, copy } = useCopyNotice();
  return (
    <TableContainer sx={{ maxHeight: 520 }}>
      <Table stickyHeader aria-label="Notification log">
        <TableHead>
          <TableRow>
            {Object.entries(columnWidths).map(([title, width]) => (
              <TableCell key={title} width={width}>
                {title}
              </TableCell>
            ))}
          </TableRow>
        </TableHead>
        <TableBody>
          {rows.map((notice) => (
            <NoticeRow
              key={notice.id}
              notice={notice}
              isCopied={notice.id === copiedId}
              onCopy={() => copy(notice)}
            />
          ))}
          {rows.length === 0 && whyEmpty && (
            <TableRow>
              <TableCell colSpan={5} align="center" sx={{ py: 5, border: 0, color: 'text.secondary' }}>
                <CheckCircleOutlined sx={{ display: 'block', mx: 'auto', mb: 1, fontSize: 36 }} />
                {whyEmpty}
              </TableCell>
            </TableRow>
          )}
        </TableBody>
      </Table>
    </TableContainer>
  );
};

/** The dashboard's "Notifications" tab: every notice since the login, the newest first. */
export const ErrorNotificationListing = () => {
  const log = useStoredNotices(loadErrorNotifications, [], 'Failed to load notifications:');
  const [view, setView] = useState({
    kind: 'all' as NoticeKind | 'all',
    search: '',
    rowsPerPage: 25,
    page: 0,
  });
  const change = (changed: Partial<typeof view>) => setView({ ...view, page: 0, ...changed });
  const { kind, search, rowsPerPage } = view;
  const found = filterNotices(log.value, kind, search);
  const page = view.page * rowsPerPage < found.length ? view.page : 0;

  return (
    <>
      <Stack direction="row" sx={{ flexWrap: 'wrap', alignItems: 'center', gap: 1, p: 1 }}>
        <KindButtons notices={log.value} chosen={kind} onChoose={(kind) => change({ kind })} />
        <SearchField text={search} onType={(search) => change({ search })} />
        <Tooltip title="Refresh notifications">
          <span>
            <IconButton
              edge="end"
              aria-label="Refresh"
              disabled={log.isLoading}
              onClick={log.reload}
              sx={{ mr: 0 }}
            >
              <Refresh />
            </IconButton>
          </span>
        </Tooltip>
      </Stack>
      <NoticeTable
        rows={found.slice(page * rowsPerPage, (page + 1) * rowsPerPage)}
        whyEmpty={whyNoRows(log)}
      />
      {found.length > 0 && (
        <TablePagination
          component="div"
          count={found.length}
          page={page}
          rowsPerPage={rowsPerPage}
          rowsPerPageOptions={[10, 25, 50, 100]}
          onPageChange={(_, page) => change({ page })}
          onRowsPerPageChange={({ target }) => change({ rowsPerPage: Number(target.value) })}
        />
      )}
    </>
  );
};
