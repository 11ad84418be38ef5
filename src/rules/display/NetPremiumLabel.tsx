import Typography from '@mui/material/Typography';
import { useQueries } from '@tanstack/react-query';
import type { CustomOrderLeg } from '../../execution';
import { quoteKey } from '../../marketdata';
import { noop } from '../../model';
import { gainColour } from './gainColour';

type PricedLeg = Pick<CustomOrderLeg, 'instrumentId' | 'type' | 'multiplier'>;

/** What the legs of an order bring in for one unit, to the paisa: sold legs less bought ones. */
export const useNetPremium = (orders: readonly PricedLeg[]): number => {
  const legs = orders.filter(({ instrumentId }) => instrumentId);
  const quotes = useQueries({
    queries: legs.map(({ instrumentId }) => ({
      queryKey: quoteKey(instrumentId),
      queryFn: noop,
      staleTime: Number.POSITIVE_INFINITY,
    })),
  });
  const premium = legs.reduce((sum, { type, multiplier }, place) => {
    const value = (quotes[place]?.data ?? 0) * (multiplier || 1);
    return type === 'Sell' ? sum + value : sum - value;
  }, 0);
  return Math.round(premium * 100) / 100;
};

export const NetPremiumLabel = ({ orders }: { orders: readonly PricedLeg[] }) => {
  const premium = useNetPremium(orders);
  return (
    <Typography component="span" variant="body2">
      Net Premium:{' '}
      <Typography component="b" variant="body2" sx={{ fontWeight: 'bold', color: gainColour(premium) }}>
        {premium.toFixed(2)}
      </Typography>
    </Typography>
  );
};
