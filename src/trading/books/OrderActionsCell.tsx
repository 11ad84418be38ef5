import Close from '@mui/icons-material/Close';
import Edit from '@mui/icons-material/Edit';
import Refresh from '@mui/icons-material/Refresh';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import type { ReportedOrder } from '../../orderupdates/page';
import { keepFocusAway } from '../chain/OrderButton';
import { canCancel, canModify, canRetry } from './orderActions';

export interface OrderActions {
  onModify: (order: ReportedOrder) => void;
  onCancel: (order: ReportedOrder) => void;
  /** `click` counts the clicks that follow each other quickly. */
  onRetry: (order: ReportedOrder, click: number) => void;
}

interface OrderActionsCellProps extends OrderActions {
  data?: ReportedOrder;
}

/** What can be done with the order of a row. */
export const OrderActionsCell = ({ data: order, onModify, onCancel, onRetry }: OrderActionsCellProps) => {
  if (!order) return null;
  return (
    <>
      {canModify(order) && (
        <IconButton size="small" edge="end" aria-label="Modify Order" onClick={() => onModify(order)}>
          <Edit fontSize="small" />
        </IconButton>
      )}
      {canCancel(order) && (
        <IconButton size="small" edge="end" aria-label="Cancel Order" onClick={() => onCancel(order)}>
          <Close fontSize="small" />
        </IconButton>
      )}
      {canRetry(order) && (
        <Tooltip title={`Retry Order With ${order.unfilled} Quantity`} placement="right">
          <IconButton
            size="small"
            edge="end"
            onMouseDown={keepFocusAway}
            onClick={({ detail }) => onRetry(order, detail)}
          >
            <Refresh fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </>
  );
};
