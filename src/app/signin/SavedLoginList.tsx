import Close from '@mui/icons-material/Close';
import VpnKey from '@mui/icons-material/VpnKey';
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import ListItemButton from '@mui/material/ListItemButton';
import Paper from '@mui/material/Paper';
import Popper from '@mui/material/Popper';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { brand } from '../../ui/page';
import { isSameEmail, type SavedLogin } from './savedLogins';

interface SavedLoginListProps {
  id: string;
  /** The e-mail field. */
  anchor: HTMLElement | null;
  logins: readonly SavedLogin[];
  typedEmail: string;
  /** The row that the arrow keys have reached; -1 for none. */
  activeRow: number;
  onChoose: (login: SavedLogin) => void;
  onRemove: (login: SavedLogin) => void;
}

export const rowId = (listId: string, row: number): string => `${listId}-${row}`;

/** The saved logins below the e-mail field, which keeps the focus: keys reach the rows through it. */
export const SavedLoginList = ({
  id,
  anchor,
  logins,
  typedEmail,
  activeRow,
  onChoose,
  onRemove,
}: SavedLoginListProps) => (
  <Popper open anchorEl={anchor} placement="bottom-start" sx={{ zIndex: 'modal' }}>
    <Paper
      variant="outlined"
      onMouseDown={(event) => event.preventDefault()}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        mt: 0.5,
        p: 0.5,
        width: anchor?.offsetWidth,
        maxHeight: 260,
        boxShadow: 1,
        backgroundColor: 'background.default',
      }}
    >
      <Box id={id} role="listbox" aria-label="Saved logins" sx={{ overflowY: 'auto' }}>
        {logins.map((login, row) => (
          <ListItemButton
            component="div"
            key={login.email}
            id={rowId(id, row)}
            role="option"
            tabIndex={-1}
            selected={isSameEmail(login.email, typedEmail)}
            aria-selected={row === activeRow}
            ref={(item) => {
              if (row === activeRow) item?.scrollIntoView({ block: 'nearest' });
            }}
            onClick={() => onChoose(login)}
            sx={{ gap: 1, ...(row === activeRow && { backgroundColor: 'action.hover' }) }}
          >
            <Avatar
              aria-hidden
              sx={{ width: 28, height: 28, fontSize: 13, color: '#fff', bgcolor: brand[500] }}
            >
              {login.email[0]?.toUpperCase()}
            </Avatar>
            <Box sx={{ flex: 1, minWidth: 0 }}>
              <Typography noWrap>{login.email}</Typography>
              <Typography aria-hidden variant="caption" component="div" sx={{ color: 'text.secondary' }}>
                ••••••••••••
              </Typography>
            </Box>
            <Tooltip title="Remove saved account">
              <IconButton
                edge="end"
                tabIndex={-1}
                sx={{ mr: 0 }}
                onClick={(event) => {
                  event.stopPropagation();
                  onRemove(login);
                }}
              >
                <Close />
              </IconButton>
            </Tooltip>
          </ListItemButton>
        ))}
      </Box>
      <Box
        sx={{ display: 'flex', alignItems: 'center', gap: 1, px: 1, pt: 1, pb: 0.5, color: 'text.secondary' }}
      >
        <VpnKey />
        <Typography variant="caption" sx={{ flex: 1 }}>
          Pavona Password Manager
        </Typography>
        <Typography variant="caption">
          {logins.length} {logins.length === 1 ? 'match' : 'matches'}
        </Typography>
      </Box>
    </Paper>
  </Popper>
);
