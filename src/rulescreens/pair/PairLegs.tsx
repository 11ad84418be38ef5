import { allowedQuantity, findNearestMultiple } from '../../model';
import type { PairRuleLeg } from '../../rules';
import { findAndPrice, pairLegSymbol, readStepMarket, useLegsPage } from '../../rules/page';
import { AddButton, DeleteButton, OPTION_TYPES, RowButtons, SIDES, SwitchButton } from '../fields/buttons';
import { ChoiceField } from '../fields/ChoiceField';
import { LotsField, useLotRounding } from '../fields/LotsField';
import { RowText, RuleRow, RuleRows } from '../fields/RuleRow';
import { OFFSET_LABELS } from '../fields/strikeChoices';
import { INDICES, newPairLeg } from './pairDrafts';

interface PairLegsProps {
  legs: PairRuleLeg[];
  onChange: (legs: PairRuleLeg[]) => void;
}

export const PairLegs = ({ legs, onChange }: PairLegsProps) => {
  const page = useLegsPage();
  const lotOf = ({ symbol }: PairRuleLeg) => {
    const market = readStepMarket(page.cache);
    return market.lotOf(symbol, market.atmValues[symbol]?.expiryDate);
  };
  useLotRounding([legs, legs.map(lotOf)], () =>
    onChange(
      legs.map((leg) => ({
        ...leg,
        quantity: findNearestMultiple(page.cache, leg.quantity, lotOf(leg)) || leg.quantity,
      })),
    ),
  );

  /** The quantity of a leg on another index, in as many lots as before. */
  const quantityOn = (symbol: PairRuleLeg['symbol'], leg: PairRuleLeg): number => {
    const [lot, nextLot] = [lotOf(leg), lotOf({ ...leg, symbol })];
    return lot && nextLot
      ? allowedQuantity(page.cache, (leg.quantity / lot) * nextLot, nextLot)
      : leg.quantity;
  };

  const resolvePairFormLegInstrument = (leg: PairRuleLeg) => {
    const symbol = pairLegSymbol(leg, readStepMarket(page.cache).atmValues);
    if (symbol) void findAndPrice(page, [symbol]);
  };

  return (
    <RuleRows aria-label="Positions">
      {legs.map((leg, place) => {
        const edit = (change: Partial<PairRuleLeg>) => {
          const quantity = change.symbol ? quantityOn(change.symbol, leg) : leg.quantity;
          onChange(legs.with(place, { ...leg, quantity, ...change }));
          if (!('quantity' in change)) resolvePairFormLegInstrument({ ...leg, ...change });
        };
        return (
          <RuleRow key={leg.id}>
            <RowText>{place + 1}.</RowText>
            <SwitchButton value={leg.symbol} between={INDICES} onSwitch={(symbol) => edit({ symbol })} />
            <SwitchButton
              value={leg.orderSide}
              between={SIDES}
              onSwitch={(orderSide) => edit({ orderSide })}
            />
            <SwitchButton
              value={leg.derivativeType}
              between={OPTION_TYPES}
              onSwitch={(derivativeType) => edit({ derivativeType })}
            />
            <ChoiceField
              name="Strike"
              placeholder="ATM"
              value={leg.strike}
              choices={OFFSET_LABELS.CE}
              onChoose={(strike) => edit({ strike })}
            />
            <LotsField
              label="Quantity"
              value={leg.quantity}
              lotSize={lotOf(leg)}
              onEdit={(quantity) => edit({ quantity })}
            />
            <RowButtons>
              <AddButton
                name="Add leg"
                onClick={() => onChange(legs.toSpliced(place + 1, 0, newPairLeg()))}
              />
              <DeleteButton
                name="Delete leg"
                disabled={legs.length === 1}
                onClick={() => onChange(legs.toSpliced(place, 1))}
              />
            </RowButtons>
          </RuleRow>
        );
      })}
    </RuleRows>
  );
};
