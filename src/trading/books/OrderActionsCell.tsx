import Close from '@mui/icons-material/Close';
import Edit from '@mui/icons-material/Edit';
import Refresh from '@mui/icons-material/Refresh';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import type { NormalizedOrder } from '../../orderupdates';
import { canCancel, canModify, canRetry, retryQuantity } from './orderActions';

export interface OrderActions {
  onModify: (order: NormalizedOrder) => void;
  onCancel: (order: NormalizedOrder) => void;
  onRetry: (order: NormalizedOrder) => void;
}

interface OrderActionsCellProps extends OrderActions {
  data?: NormalizedOrder;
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
        <Tooltip title={`Retry Order With ${retryQuantity(order)} Quantity`} placement="right">
          <IconButton size="small" edge="end" onClick={() => onRetry(order)}>
            <Refresh fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </>
  );
};
