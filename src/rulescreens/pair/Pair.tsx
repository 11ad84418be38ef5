import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { marked, type PairRule } from '../../rules';
import { pairRules, usePairRules } from '../../rules/page';
import { hasErrors, withoutErrorsOf } from '../fields/numberChecks';
import { RowText } from '../fields/RuleRow';
import { ActivePairRules } from './ActivePairRules';
import { StraddleValue } from './liveFigures';
import { PairEditor } from './PairEditor';
import { PairLegs } from './PairLegs';
import { contractsNow, errorsNow, newPairRule, refuseIfEntered, storedPairRule } from './pairDrafts';
import type { PairErrors } from './validatePairRule';

/** Rules on the spread between the ATM straddles of NIFTY and SENSEX: an editor for one, and the list of all. */
export const Pair = () => {
  const cache = useQueryClient();
  const rules = usePairRules().data?.data;
  const [rule, setRule] = useState(newPairRule);
  const [errors, setErrors] = useState<PairErrors>({});

  const open = (other: PairRule) => {
    setRule(other);
    setErrors({});
  };
  const edit = (change: Partial<PairRule>) => {
    setRule((present) => ({ ...present, ...change }));
    setErrors((present) => withoutErrorsOf(present, change));
  };

  const addPairRule = () => {
    const stored = storedPairRule(cache, rule.id);
    if (refuseIfEntered(stored)) return;
    const found = errorsNow(cache, rule);
    setErrors(found);
    if (hasErrors(found)) return;
    const saved = { ...rule, contracts: contractsNow(cache) };
    if (stored)
      pairRules.change(
        cache,
        ({ id }) => id === rule.id,
        () => ({ ...saved, mark: stored.mark }),
      );
    else pairRules.add(cache, marked(saved));
    open(newPairRule());
  };

  const deletePairRule = (id: string) => {
    pairRules.change(
      cache,
      (each) => each.id === id,
      () => null,
    );
    if (id === rule.id) open(newPairRule());
  };

  return (
    <Stack spacing={0.5}>
      <Stack direction="row" spacing={2}>
        <RowText>Atm</RowText>
        <RowText>
          Nifty <StraddleValue index="NIFTY" />
        </RowText>
        <RowText>
          Sensex <StraddleValue index="SENSEX" />
        </RowText>
      </Stack>
      <PairEditor
        rule={rule}
        stored={rules?.find(({ id }) => id === rule.id)}
        errors={errors}
        onEdit={edit}
        onAdd={addPairRule}
      />
      <Divider sx={{ typography: 'body2' }}>Positions</Divider>
      <PairLegs legs={rule.positions} onChange={(positions) => edit({ positions })} />
      <Divider sx={{ typography: 'body2' }}>Active Rules</Divider>
      <ActivePairRules
        rules={rules}
        onOpen={open}
        onEdit={(id, change) => id === rule.id && edit(change)}
        onDelete={deletePairRule}
      />
    </Stack>
  );
};
