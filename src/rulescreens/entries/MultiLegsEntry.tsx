import { useState } from 'react';
import { useWhenChanged } from '../../model/page';
import { generateId, type MultilegRule } from '../../rules';
import {
  multilegRules,
  placeMultilegNow,
  selectedContractName,
  tellPriceMissing,
  useEntryPage,
  useMultilegRules,
  watchedPrice,
} from '../../rules/page';
import { AddButton, DeleteButton, PlaceNowButton, RowButtons, SIDES, SwitchButton } from '../fields/buttons';
import { CheckField } from '../fields/CheckField';
import { ChoiceField } from '../fields/ChoiceField';
import { LotsField, useLotRounding } from '../fields/LotsField';
import { NumberField } from '../fields/NumberField';
import { hasErrors, withoutErrorsOf } from '../fields/numberChecks';
import { RuleRow, RuleRows } from '../fields/RuleRow';
import { OFFSET_LABELS } from '../fields/strikeChoices';
import { type MultilegErrors, validateMultilegRule } from './entryChecks';
import { inWholeLots } from './inWholeLots';

const blankRow = (quantity: number): MultilegRule => ({
  id: generateId(),
  straddleStrike: 'ATM',
  strikeNumber: '1',
  atmEntryPrice: '',
  atmAmount: 0,
  quantity: Number(quantity) || 0,
  orderSide: 'SELL',
  hedgeFlag: false,
});

const withoutSign = (text: string) => text.replace(/^\s*-+/, '');

const useMultilegForm = () => {
  const page = useEntryPage();
  const { cache, lotSize, underlying, expiry } = page.contract;
  const { data: stored } = useMultilegRules();
  const storedRule = () => multilegRules.read(cache)[0];

  const [row, setRow] = useState(() => storedRule() ?? blankRow(page.orderQuantity));
  const [errors, setErrors] = useState<MultilegErrors>({});
  const load = () => {
    setRow(storedRule() ?? blankRow(page.orderQuantity));
    setErrors({});
  };
  useWhenChanged([stored], load);
  useWhenChanged([underlying, expiry], () => {
    // The price and the quantity of one contract are wrong for another.
    const elsewhere = { atmEntryPrice: '', quantity: page.orderQuantity };
    setRow((present) => storedRule() ?? { ...present, ...elsewhere });
    setErrors({});
  });
  useLotRounding([row, lotSize], () => setRow(inWholeLots(page.contract, row)));

  const isValid = (needs: { needsPrice: boolean }) => {
    const found = validateMultilegRule(row, needs);
    setErrors(found);
    return !hasErrors(found);
  };
  return {
    row,
    errors,
    lotSize,
    edit: (change: Partial<MultilegRule>) => {
      setRow({ ...row, ...change });
      setErrors(withoutErrorsOf(errors, change));
    },
    placeNow: () => {
      if (isValid({ needsPrice: false })) void placeMultilegNow(page, inWholeLots(page.contract, row));
    },
    saveMultilegRule: () => {
      if (!isValid({ needsPrice: true })) return;
      const atmAmount = watchedPrice(page, 'ATM');
      if (!atmAmount) return tellPriceMissing('ATM');
      const rule = {
        ...inWholeLots(page.contract, row),
        contract: selectedContractName(cache),
        strikeNumber: Number(row.strikeNumber),
        atmEntryPrice: Number(row.atmEntryPrice),
        atmAmount,
      };
      if (storedRule())
        multilegRules.change(
          cache,
          () => true,
          () => rule,
        );
      else multilegRules.add(cache, rule);
    },
    deleteMultilegRule: () => {
      multilegRules.change(
        cache,
        ({ id }) => id === row.id,
        () => null,
      );
      load();
    },
  };
};

/** A ladder of calls and puts, placed at once or at a level of the ATM straddle. */
export const MultiLegsEntry = () => {
  const { row, errors, lotSize, edit, placeNow, saveMultilegRule, deleteMultilegRule } = useMultilegForm();
  return (
    <RuleRows aria-label="Multi-leg entry">
      <RuleRow>
        <ChoiceField
          name="Starting strike"
          placeholder="ATM"
          value={row.straddleStrike}
          choices={OFFSET_LABELS.CE}
          error={errors.straddleStrike}
          onChoose={(straddleStrike) => edit({ straddleStrike })}
        />
        <SwitchButton value={row.orderSide} between={SIDES} onSwitch={(orderSide) => edit({ orderSide })} />
        <NumberField
          label="No. of strikes"
          value={row.strikeNumber}
          error={errors.strikeNumber}
          onEdit={(text) => edit({ strikeNumber: withoutSign(text) })}
          width={96}
        />
        <NumberField
          label="Atm Price"
          value={row.atmEntryPrice}
          error={errors.atmEntryPrice}
          onEdit={(text) => edit({ atmEntryPrice: withoutSign(text) })}
        />
        <LotsField
          label="Quantity"
          value={row.quantity}
          lotSize={lotSize}
          error={errors.quantity}
          onEdit={(quantity) => edit({ quantity })}
        />
        {row.orderSide === 'SELL' && (
          <CheckField label="Hedges" checked={row.hedgeFlag} onCheck={(hedgeFlag) => edit({ hedgeFlag })} />
        )}
        <RowButtons>
          <AddButton title="Add Rule" placement="left" onClick={saveMultilegRule} />
          <PlaceNowButton title="Place Order Now" onClick={placeNow} />
          <DeleteButton title="Delete Rule" placement="right" onClick={deleteMultilegRule} />
        </RowButtons>
      </RuleRow>
    </RuleRows>
  );
};
