import MoreVert from '@mui/icons-material/MoreVert';
import IconButton from '@mui/material/IconButton';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import { useState } from 'react';
import { type BrokerAccount, BrokersAlias, takesPart } from '../../model';
import { readable } from '../../ui/page';
import { hasBinaryV4 } from '../form/brokerFields';
import type { FieldAction } from './accountFields';
import type { Question } from './Confirmation';

export interface AccountMenuProps {
  account: BrokerAccount;
  isPrimary: boolean;
  isOnlyAccount: boolean;
  onChoose: (choice: Question | FieldAction) => void;
}

const itemsOf = ({ account, isPrimary, isOnlyAccount }: AccountMenuProps) => {
  const items: [label: string, choice: Question | FieldAction, isOffered: boolean][] = [
    // An account needs a session before it can become the primary.
    ['Make Primary', account.token ? 'makePrimary' : 'generate', !isPrimary],
    ['Set Multiplier', 'Multiplier', !isPrimary],
    ['Set MTM Sl', 'SL', !isPrimary],
    ['Set MTM Target', 'Target', !isPrimary],
    ['Family Account Shift', 'CopyTo', !isPrimary],
    ['Third Party Lower Qty (Family)', 'Third Party Lower Copy', !isPrimary],
    ['Client Code', 'Client Code', account.brokerName === BrokersAlias.XTS],
    ['Binary V4', 'Binary V4', hasBinaryV4(account)],
    ['Set Order Per Second', 'Order Per Second', true],
    ['Delete', 'delete', !isPrimary || isOnlyAccount],
  ];
  return items.filter(([, , isOffered]) => isOffered);
};

export const isPaperRow = ({ brokerServer }: BrokerAccount): boolean => brokerServer === 'paperTrade';

export const AccountMenu = (props: AccountMenuProps) => {
  const { account, onChoose } = props;
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <IconButton
        edge="end"
        aria-label="Actions"
        aria-haspopup="menu"
        disabled={isPaperRow(account)}
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        <MoreVert fontSize="small" />
      </IconButton>
      {anchor && (
        <Menu
          open
          anchorEl={anchor}
          onClose={() => setAnchor(null)}
          anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
          transformOrigin={{ vertical: 'top', horizontal: 'right' }}
        >
          {itemsOf(props).map(([label, choice]) => (
            <MenuItem
              key={label}
              disabled={label === 'Make Primary' && !takesPart(account)}
              sx={({ palette }) => ({
                color: choice === 'delete' ? readable.error(palette.mode) : undefined,
              })}
              onClick={() => {
                setAnchor(null);
                onChoose(choice);
              }}
            >
              {label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
};
