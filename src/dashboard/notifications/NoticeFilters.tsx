import Clear from '@mui/icons-material/Clear';
import Search from '@mui/icons-material/Search';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import OutlinedInput from '@mui/material/OutlinedInput';
import type { ErrorNotification } from '../../model';
import { filterNotices, type NoticeKind } from './filterNotices';
import { kindIcons } from './NoticeRow';

const filters = [
  ['all', 'All'],
  ['error', 'Errors'],
  ['warning', 'Warnings'],
  ['success', 'Success'],
  ['info', 'Info'],
] as const;

interface KindButtonsProps {
  notices: readonly ErrorNotification[];
  chosen: NoticeKind | 'all';
  onChoose: (kind: NoticeKind | 'all') => void;
}

export const KindButtons = ({ notices, chosen, onChoose }: KindButtonsProps) =>
  filters.map(([kind, label]) => (
    <Button
      key={kind}
      size="small"
      variant={kind === chosen ? 'contained' : 'outlined'}
      aria-pressed={kind === chosen}
      {...(kind !== 'all' && { color: kind, startIcon: kindIcons[kind] })}
      onClick={() => onChoose(kind)}
    >
      {label} ({filterNotices(notices, kind).length})
    </Button>
  ));

export const SearchField = ({ text, onType }: { text: string; onType: (text: string) => void }) => (
  <OutlinedInput
    size="small"
    placeholder="Search message, broker, date..."
    value={text}
    onChange={({ target }) => onType(target.value)}
    startAdornment={<Search />}
    endAdornment={
      text && (
        <IconButton edge="end" aria-label="Clear search" onClick={() => onType('')}>
          <Clear />
        </IconButton>
      )
    }
    sx={{ width: 290, ml: 'auto', pl: 1 }}
  />
);
