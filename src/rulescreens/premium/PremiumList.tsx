import { useQueryClient } from '@tanstack/react-query';
import { Fragment, useState } from 'react';
import { useExitMultiplePositions } from '../../execution/page';
import type { PremiumRule } from '../../rules';
import { isSameAs, placePremiumRuleNow } from '../../rules/page';
import {
  AddButton,
  ButtonPlace,
  CopyButton,
  DeleteButton,
  PlaceNowButton,
  RowButtons,
} from '../fields/buttons';
import { NumberField } from '../fields/NumberField';
import { FormError, NoRules, RowText, RuleRow, RuleRows } from '../fields/RuleRow';
import { isLocked, type TypedLevels, validateActiveRule, withTypedLevels } from './premiumChecks';
import { LEVELS, type PremiumScreen, premiumScreens } from './premiumScreens';
import { RuleLegs } from './RuleLegs';
import type { Clone } from './usePremiumForm';

type ToForm = Pick<Clone, 'setRule'>;

/** The levels typed into the rows, and the rows' buttons, which act on the rule as it is stored at that moment. */
const usePremiumList = (screen: PremiumScreen) => {
  const { list } = screen.kind;
  const cache = useQueryClient();
  const { mutateAsync: send } = useExitMultiplePositions();
  const rules = screen.useRules().data ?? [];
  const [typed, setTyped] = useState<Record<string, TypedLevels>>({});
  const [error, setError] = useState<string>();

  const forget = ({ mark }: PremiumRule) => setTyped({ ...typed, [mark.id]: {} });
  const storedNow = (shown: PremiumRule) => list.read(cache).find(isSameAs(shown));
  const whenValid = (stored: PremiumRule | undefined, act: (rule: PremiumRule) => void) => {
    if (!stored) return;
    const own = typed[stored.mark.id];
    const rule = withTypedLevels(screen, stored, own);
    const failure = validateActiveRule(screen, rule, own);
    setError(failure);
    if (!failure) act(rule);
  };
  return {
    rules,
    typed,
    error,
    type: ({ mark }: PremiumRule, change: TypedLevels) =>
      setTyped({ ...typed, [mark.id]: { ...typed[mark.id], ...change } }),
    save: (shown: PremiumRule) =>
      whenValid(storedNow(shown), (rule) => {
        list.change(cache, isSameAs(rule), () => rule);
        forget(rule);
      }),
    placeNow: (shown: PremiumRule) => {
      const stored = storedNow(shown);
      if (stored?.isEntryDone) return;
      whenValid(stored, (rule) => {
        placePremiumRuleNow({ cache, send }, screen.kind, rule);
        forget(rule);
      });
    },
    remove: (shown: PremiumRule) => list.change(cache, isSameAs(shown), () => null),
  };
};

const PremiumList = ({ screen, setRule }: { screen: PremiumScreen } & Partial<ToForm>) => {
  const { rules, typed, error, type, save, placeNow, remove } = usePremiumList(screen);
  if (rules.length === 0) return <NoRules />;
  return (
    <div>
      <RuleRows aria-label={`Active ${screen.kind.name} rules`}>
        {rules.map((rule) => {
          const own = typed[rule.mark.id];
          const clone = () => setRule?.({ ...withTypedLevels(screen, rule, own), isEntryDone: false });
          const buttons = {
            clone: <CopyButton title="Clone Rule" onClick={clone} />,
            save: <AddButton title="Add Rule" onClick={() => save(rule)} />,
            place: rule.isEntryDone ? (
              <ButtonPlace />
            ) : (
              <PlaceNowButton title="Place Order Now" onClick={() => placeNow(rule)} />
            ),
            delete: <DeleteButton title="Delete Rule" onClick={() => remove(rule)} />,
          };
          return (
            <RuleRow key={rule.mark.id}>
              <RowText sx={{ minWidth: 100, lineHeight: '14px' }}>
                <b>{rule.currentPremium.toFixed(2)}</b>
                <RuleLegs screen={screen} rule={rule} />
              </RowText>
              <LevelFields screen={screen} rule={rule} typed={own} onType={(change) => type(rule, change)} />
              <RowButtons>
                {screen.buttons.map((name) => (
                  <Fragment key={name}>{buttons[name]}</Fragment>
                ))}
              </RowButtons>
            </RuleRow>
          );
        })}
      </RuleRows>
      <FormError>{error}</FormError>
    </div>
  );
};

interface LevelFieldsProps {
  screen: PremiumScreen;
  rule: PremiumRule;
  typed: TypedLevels | undefined;
  onType: (change: TypedLevels) => void;
}

const LevelFields = ({ screen, rule, typed, onType }: LevelFieldsProps) =>
  LEVELS.map((level) => {
    const disabled = isLocked(screen, rule, level);
    const stored = rule[level] || '';
    return (
      <NumberField
        key={level}
        label={screen.listLabels[level]}
        value={disabled ? stored : (typed?.[level] ?? stored)}
        disabled={disabled}
        onEdit={(text) => onType({ [level]: text })}
        width={level === 'multiplier' ? 80 : 66}
      />
    );
  });

export const ActiveCalendar = (toForm: ToForm) => (
  <PremiumList screen={premiumScreens.calendar} {...toForm} />
);
export const ActiveRatio = (toForm: ToForm) => <PremiumList screen={premiumScreens.ratio} {...toForm} />;
export const ActiveChurning = () => <PremiumList screen={premiumScreens.churning} />;
