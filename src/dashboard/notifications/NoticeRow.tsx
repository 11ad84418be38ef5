import Check from '@mui/icons-material/Check';
import CheckCircleOutlined from '@mui/icons-material/CheckCircleOutlined';
import ContentCopy from '@mui/icons-material/ContentCopy';
import ErrorOutlined from '@mui/icons-material/ErrorOutlined';
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import WarningAmber from '@mui/icons-material/WarningAmber';
import Chip from '@mui/material/Chip';
import IconButton from '@mui/material/IconButton';
import { alpha } from '@mui/material/styles';
import TableCell from '@mui/material/TableCell';
import TableRow from '@mui/material/TableRow';
import Tooltip from '@mui/material/Tooltip';
import dayjs from 'dayjs';
import type { ErrorNotification } from '../../model';
import { readable } from '../../ui/page';
import { kindOf, type NoticeKind } from './filterNotices';

export const kindIcons = {
  error: <ErrorOutlined />,
  warning: <WarningAmber />,
  success: <CheckCircleOutlined />,
  info: <InfoOutlined />,
};

const severityChip = (kind: NoticeKind) => (
  <Chip
    label={kind.toUpperCase()}
    color={kind}
    icon={kindIcons[kind]}
    sx={({ palette }) => {
      const color = readable[kind](palette.mode);
      return { color, borderColor: alpha(color, 0.4), bgcolor: alpha(color, 0.1) };
    }}
  />
);

interface NoticeRowProps {
  notice: ErrorNotification;
  isCopied: boolean;
  onCopy: () => void;
}

export const NoticeRow = ({ notice, isCopied, onCopy }: NoticeRowProps) => (
  <TableRow hover>
    <TableCell sx={{ whiteSpace: 'nowrap' }}>{dayjs(notice.timestamp).format('DD MMM, HH:mm:ss')}</TableCell>
    <TableCell>{severityChip(kindOf(notice))}</TableCell>
    <TableCell sx={{ color: 'text.disabled' }}>
      {notice.brokerId ? <Chip label={notice.brokerId} /> : '—'}
    </TableCell>
    <TableCell sx={{ overflowWrap: 'anywhere' }}>{notice.message}</TableCell>
    <TableCell>
      <Tooltip title={isCopied ? 'Copied!' : 'Copy Message'} disableInteractive>
        <IconButton edge="end" onClick={onCopy}>
          {isCopied ? <Check color="success" /> : <ContentCopy />}
        </IconButton>
      </Tooltip>
    </TableCell>
  </TableRow>
);
