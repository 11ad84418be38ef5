import Box from '@mui/material/Box';
import { useState } from 'react';
import type { PairRule } from '../../rules';
import { pairRules, placePairEntryOrders, useLegsPage } from '../../rules/page';
import {
  AddButton,
  ButtonPlace,
  CopyButton,
  DeleteButton,
  EditButton,
  PlaceNowButton,
  RowButtons,
} from '../fields/buttons';
import { hasErrors, withoutErrorsOf } from '../fields/numberChecks';
import { FormError, NoRules, RowText, RuleRow, RuleRows } from '../fields/RuleRow';
import { Difference } from './liveFigures';
import { type PairLevel, PairLevels } from './PairLevels';
import { copyPairRule, errorsNow, refuseIfEntered, storedPairRule } from './pairDrafts';
import type { PairErrors } from './validatePairRule';

type Typed = Partial<Pick<PairRule, PairLevel>>;

interface ActivePairRulesProps {
  rules: PairRule[] | undefined;
  /** Hands a rule to the editor. */
  onOpen: (rule: PairRule) => void;
  onEdit: (id: string, change: Typed) => void;
  onDelete: (id: string) => void;
}

const lockedOf = ({ isEntryDone }: PairRule): PairLevel[] => (isEntryDone ? ['entryPrice', 'average'] : []);

const withTyped = (rule: PairRule, typed: Typed = {}): PairRule => ({
  ...rule,
  ...typed,
  ...Object.fromEntries(lockedOf(rule).map((level) => [level, rule[level]])),
});

/** The levels typed into the rows, and the rows' buttons, which act on the rule as it is stored at that moment. */
const useTypedLevels = () => {
  const page = useLegsPage();
  const { cache } = page;
  /** By stored rule: a rule that is saved or has acted is another record, for which nothing is typed yet. */
  const [typed, setTyped] = useState<ReadonlyMap<PairRule, Typed>>(new Map());
  const [errors, setErrors] = useState<Record<string, PairErrors>>({});

  const checked = (id: string): PairRule | undefined => {
    const stored = storedPairRule(cache, id);
    if (!stored) return undefined;
    const rule = withTyped(stored, typed.get(stored));
    const found = errorsNow(cache, rule);
    setErrors({ ...errors, [id]: found });
    return hasErrors(found) ? undefined : rule;
  };
  return {
    typed,
    errors,
    type: (stored: PairRule, change: Typed) => {
      setTyped(new Map(typed).set(stored, { ...typed.get(stored), ...change }));
      setErrors({ ...errors, [stored.id]: withoutErrorsOf(errors[stored.id], change) });
    },
    savePairRule: (id: string) => {
      const rule = checked(id);
      if (rule)
        pairRules.change(
          cache,
          (each) => each.id === id,
          () => rule,
        );
    },
    enterPairRuleNow: (id: string) => {
      const rule = !refuseIfEntered(storedPairRule(cache, id)) && checked(id);
      if (rule) void placePairEntryOrders(page, rule);
    },
  };
};

export const ActivePairRules = ({ rules, onOpen, onEdit, onDelete }: ActivePairRulesProps) => {
  const { typed, errors, type, savePairRule, enterPairRuleNow } = useTypedLevels();
  if (!rules?.length) return <NoRules />;
  return (
    <RuleRows aria-label="Active pair rules">
      {rules.map((stored, place) => {
        const { id, isEntryDone } = stored;
        const rule = withTyped(stored, typed.get(stored));
        const edit = (change: Typed) => {
          type(stored, change);
          onEdit(id, change);
        };
        return (
          <div key={id}>
            <RuleRow>
              <RuleLabel rule={rule} number={place + 1} />
              <PairLevels
                rule={rule}
                order={['entryPrice', 'average', 'sl', 'target']}
                locked={lockedOf(rule)}
                errors={errors[id] ?? {}}
                onEdit={edit}
              />
              <RowButtons>
                <AddButton name="Save rule" onClick={() => savePairRule(id)} />
                <CopyButton name="Copy rule" onClick={() => onOpen(copyPairRule(rule))} />
                {isEntryDone ? (
                  <>
                    <ButtonPlace />
                    <ButtonPlace />
                  </>
                ) : (
                  <>
                    <EditButton name="Edit rule" onClick={() => onOpen(rule)} />
                    <PlaceNowButton name="Enter now" onClick={() => enterPairRuleNow(id)} />
                  </>
                )}
                <DeleteButton name="Delete rule" onClick={() => onDelete(id)} />
              </RowButtons>
            </RuleRow>
            <FormError>{errors[id]?.predictedAtm}</FormError>
          </div>
        );
      })}
    </RuleRows>
  );
};

const RuleLabel = ({ rule, number }: { rule: PairRule; number: number }) => {
  const difference = <Difference rule={rule} unknown="0.00" />;
  if (!rule.ruleName) {
    return (
      <RowText sx={{ width: 68, fontWeight: 'bold' }}>
        {number}. {difference}
      </RowText>
    );
  }
  return (
    <RowText sx={{ width: 68, lineHeight: '14px' }}>
      {number}. {rule.ruleName}
      <Box component="b" sx={{ display: 'block' }}>
        {difference}
      </Box>
    </RowText>
  );
};
