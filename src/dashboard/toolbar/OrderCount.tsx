import Box from '@mui/material/Box';
import { useXtsOrderBook } from '../../execution/page';
import { useInstrumentStoreContext } from '../../model/page';

/** The rows of an order book; where they stand depends on the broker kind. */
export const ordersIn = (reply: unknown): readonly unknown[] => {
  const { data } = (reply ?? {}) as { data?: { data?: unknown; result?: unknown } | unknown[] | null };
  const places = Array.isArray(data) ? [data] : [data?.data, data?.result];
  return places.find(Array.isArray) ?? [];
};

/** How many orders the shown account has placed today. */
export const OrderCount = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const count = ordersIn(useXtsOrderBook(positionBroker).data).length;
  if (count === 0) return null;
  return (
    <Box
      component="span"
      sx={{
        // Room for three digits: a further order moves nothing.
        minWidth: 28,
        px: 0.5,
        borderRadius: 9,
        fontSize: 11,
        lineHeight: '18px',
        backgroundColor: 'action.hover',
      }}
    >
      {count}
    </Box>
  );
};
