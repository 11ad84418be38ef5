import { useTheme } from '@mui/material/styles';
import { useMemo, useState } from 'react';
import { useXtsOrderBook } from '../../execution/page';
import { useInstrumentStoreContext } from '../../model/page';
import { ordersIn, type ReportedOrder, rowsOf } from '../../orderupdates/page';
import { BookGrid } from './BookGrid';
import { EditOrderModal } from './EditOrderModal';
import { buildOrderBookColumns } from './orderColumns';
import { useOrderActions } from './useOrderActions';

const nameOf = ({ id }: ReportedOrder) => id;

/** The day's orders of the account whose positions are shown, each with what can still be done about it. */
export const OrderBook = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const { brokerName } = positionBroker;
  const { mode } = useTheme().palette;
  const { data } = useXtsOrderBook(positionBroker);
  const { handleModifyOrderSubmit, handleCancelOrder, handleRetryOrder } = useOrderActions();
  const [isEditModalOpen, setIsEditModalOpen] = useState(false);
  const [edited, setEdited] = useState<ReportedOrder | null>(null);
  const [modifiedLimitPrice, setModifiedLimitPrice] = useState('');
  const [modifiedOrderType, setModifiedOrderType] = useState('LIMIT');

  const orders = useMemo(() => ordersIn(rowsOf(data?.data, brokerName), brokerName), [data, brokerName]);
  const columns = useMemo(
    () =>
      buildOrderBookColumns(brokerName, mode, {
        onModify: (order) => {
          setEdited(order);
          setModifiedLimitPrice(String(order.limitPrice || ''));
          setModifiedOrderType('LIMIT');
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
      <BookGrid accountId={positionBroker.id} rows={orders} columns={columns} nameOf={nameOf} />
      {edited && (
        <EditOrderModal
          order={edited}
          isEditModalOpen={isEditModalOpen}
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
