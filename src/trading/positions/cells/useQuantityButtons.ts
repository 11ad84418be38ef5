import { setting } from '../../../model';
import { useUserSettings } from '../../../shell/account/page';
import type { PositionActions } from '../../records';
import { useContractDetails } from '../useContractDetails';
import { useOrderQuantityFor } from '../useOrderQuantityFor';
import type { QuantityButton } from './QuantityButtons';

export const shares = [
  { label: '1/4', fraction: 0.25 },
  { label: '1/2', fraction: 0.5 },
  { label: '1', fraction: 1 },
];

/** The quantity that the first button of every order cell trades, and what it is made of. */
export const useUsualQuantity = (tradingSymbol: string) => {
  const orderQuantity = useOrderQuantityFor(tradingSymbol);
  const { data: settings } = useUserSettings();
  const { LotSize, FreezeQty } = useContractDetails()(tradingSymbol);
  const usual = setting(settings, 'isLotWisePositions')
    ? LotSize * setting(settings, 'lot_multiplier')
    : orderQuantity;
  return { usual, LotSize, FreezeQty, settings };
};

interface ButtonLocks {
  usual: boolean;
  /** Locks the buttons for a part of the position; `whole` locks the one for all of it. */
  part: boolean;
  whole: boolean;
}

/** The usual quantity, a quarter, a half and the whole of a position. A part must come to a lot at least. */
export const useQuantityButtons = (
  { tradingSymbol, netQuantity }: PositionActions,
  press: (quantity: number) => void,
  locks: ButtonLocks,
): QuantityButton[] => {
  const { usual, LotSize } = useUsualQuantity(tradingSymbol);
  return [
    { label: usual, isDisabled: locks.usual, onPress: () => press(usual) },
    ...shares.map(({ label, fraction }) => {
      const quantity = netQuantity * fraction;
      const isDisabled = fraction === 1 ? locks.whole : locks.part || quantity / LotSize < 1;
      return { label, isDisabled, onPress: () => press(quantity) };
    }),
  ];
};
