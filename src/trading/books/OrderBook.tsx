import { useTheme } from '@mui/material/styles';
import { useMemo, useState } from 'react';
import { useXtsOrderBook } from '../../execution/page';
import { useInstrumentStoreContext } from '../../model/page';
import type { NormalizedOrder } from '../../orderupdates';
import { rowsOf, transformOrderData } from '../../orderupdates/page';
import { BookGrid } from './BookGrid';
import { EditOrderModal } from './EditOrderModal';
import { editedType } from './orderActions';
import { buildOrderBookColumns } from './orderColumns';
import { useOrderActions } from './useOrderActions';

const nameOf = ({ AppOrderID }: NormalizedOrder) => AppOrderID;

/** The day's orders of the account whose positions are shown, each with what can still be done about it. */
export const OrderBook = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const { brokerName } = positionBroker;
  const { mode } = useTheme().palette;
  const { data } = useXtsOrderBook(positionBroker);
  const { handleModifyOrderSubmit, handleCancelOrder, handleRetryOrder } = useOrderActions();
  const [isEditModalOpen, setIsEditModalOpen] = useState(false);
  const [edited, setEdited] = useState<NormalizedOrder | null>(null);
  const [modifiedLimitPrice, setModifiedLimitPrice] = useState('');
  const [modifiedOrderType, setModifiedOrderType] = useState('LIMIT');

  const orders = useMemo(
    () => transformOrderData(rowsOf(data?.data, brokerName), brokerName),
    [data, brokerName],
  );
  const columns = useMemo(
    () =>
      buildOrderBookColumns(brokerName, mode, {
        onModify: (order) => {
          setEdited(order);
          setModifiedLimitPrice(String(order.OrderPrice ?? ''));
          setModifiedOrderType(editedType(order));
          setIsEditModalOpen(true);
        },
        onCancel: handleCancelOrder,
        onRetry: handleRetryOrder,
      }),
    [brokerName, mode, handleCancelOrder, handleRetryOrder],
  );

  const closeDialog = () => {
    setIsEditModalOpen(false);
    setModifiedLimitPrice('');
    setModifiedOrderType('');
  };
  return (
    <>
      <BookGrid rows={orders} columns={columns} nameOf={nameOf} />
      {edited && (
        <EditOrderModal
          isEditModalOpen={isEditModalOpen}
          order={edited}
          onClose={closeDialog}
          onSubmit={(change) => handleModifyOrderSubmit(edited, change)}
          modifiedOrderType={modifiedOrderType}
          setModifiedOrderType={setModifiedOrderType}
          modifiedLimitPrice={modifiedLimitPrice}
          setModifiedLimitPrice={setModifiedLimitPrice}
        />
      )}
    </>
  );
};
