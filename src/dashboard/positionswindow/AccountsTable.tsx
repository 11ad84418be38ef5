import { Fragment, memo, useMemo } from 'react';
import type { BrokerColumnSetting } from '../../model';
import { BrokerRow, type RowActions } from './BrokerRow';
import { CollapsiblePositions } from './CollapsiblePositions';
import { findReconcileMismatches } from './mismatches';
import { RowMoves } from './RowMoves';
import { TableFrame } from './tableFrame';
import type { WindowState } from './windowState';

/** The least pixels for each percent of a column's width. With less, figures would be cut off, so the table scrolls. */
const LEAST_WIDTH = 9;

const percentOf = ({ width }: BrokerColumnSetting): number => Number.parseFloat(width) || 10;

const sumOfWidths = (columns: readonly BrokerColumnSetting[]): number =>
  columns.reduce((sum, column) => sum + percentOf(column), 0);

/** Names are long, and an account may have three multipliers. */
const widened = ['brokerId', 'multiplier'];

/** No width depends on the accounts: if it did, names would break anew, and rows would move under the pointer. */
const shownColumns = (columns: readonly BrokerColumnSetting[]) =>
  columns
    .filter(({ hide }) => !hide)
    .map((column) =>
      widened.includes(column.field) ? { ...column, width: `${1.5 * percentOf(column)}%` } : column,
    );

/** The columns' widths add up to more than 100%, and share it out. */
const BrokerTableHead = memo(({ columns }: { columns: readonly BrokerColumnSetting[] }) => (
  <thead>
    <tr>
      {columns.map((column) => (
        <th key={column.field} style={{ width: `${(percentOf(column) * 100) / sumOfWidths(columns)}%` }}>
          {column.headerName}
        </th>
      ))}
    </tr>
  </thead>
));

interface AccountsTableProps {
  state: WindowState;
  columns: readonly BrokerColumnSetting[];
  hidesPnl: boolean;
  locks: ReadonlySet<unknown>;
  actions: RowActions;
}

export const AccountsTable = ({ state, columns, hidesPnl, locks, actions }: AccountsTableProps) => {
  const { accounts, expanded, indexContractExpirations, userSettings } = state;
  const shown = useMemo(() => shownColumns(columns), [columns]);
  const results = useMemo(
    () => findReconcileMismatches({ accounts, indexContractExpirations, userSettings }),
    [accounts, indexContractExpirations, userSettings],
  );
  return (
    <TableFrame>
      <RowMoves accounts={accounts} />
      <table style={{ minWidth: sumOfWidths(shown) * LEAST_WIDTH }}>
        <BrokerTableHead columns={shown} />
        <tbody>
          {accounts.map((account, place) => (
            <Fragment key={account.brokerId}>
              <BrokerRow
                account={account}
                place={place}
                columns={shown}
                isExpanded={expanded[place]!}
                isOutOfLine={results[place] !== false}
                hidesPnl={hidesPnl}
                exitLoading={locks.has(account.brokerDetails.id)}
                actions={actions}
              />
              {expanded[place] && (
                <tr style={{ visibility: account.isGap ? 'hidden' : undefined }}>
                  <td className="opened" colSpan={shown.length}>
                    <CollapsiblePositions
                      positions={account.positions}
                      isUnread={account.isUnread}
                      mismatches={results[place]!}
                      hidesPnl={hidesPnl}
                    />
                  </td>
                </tr>
              )}
            </Fragment>
          ))}
        </tbody>
      </table>
    </TableFrame>
  );
};
