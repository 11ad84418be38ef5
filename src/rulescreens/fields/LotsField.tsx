import { useEffectEvent } from 'react';
import { useWhenChanged } from '../../model/page';
import { QuantityField, useQuantityLimit } from '../../trading/page';

const ROUNDING_PAUSE_MS = 1200;

interface LotsFieldProps {
  label: string;
  /** In units. */
  value: string | number | undefined;
  /** 0 while unknown. */
  lotSize: number;
  onEdit: (quantity: number) => void;
  error?: string;
  disabled?: boolean;
}

/** Takes a quantity up to the user's maximum; its arrows step by one lot. */
export const LotsField = ({ value, lotSize, onEdit, error, ...field }: LotsFieldProps) => {
  const isAllowed = useQuantityLimit();
  return (
    <QuantityField
      {...field}
      value={String(Number(value) || '')}
      lotSize={lotSize || 1}
      onEdit={(text) => {
        const quantity = Math.abs(Number(text));
        if (isAllowed(quantity)) onEdit(quantity);
      }}
      error={Boolean(error)}
      helperText={error}
      sx={{ width: 72 }}
    />
  );
};

/** Calls `round` once the watched values, a form's rows and their lot sizes, have not changed for a moment. */
export const useLotRounding = (watched: unknown, round: () => void): void => {
  const roundNow = useEffectEvent(round);
  useWhenChanged([JSON.stringify(watched)], () => {
    const timer = setTimeout(() => roundNow(), ROUNDING_PAUSE_MS);
    return () => clearTimeout(timer);
  });
};
