import AddIcon from '@mui/icons-material/Add';
import Tooltip from '@mui/material/Tooltip';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { useInstrumentStoreContext, useTimeStoreContext, useWhenChanged } from '../../model/page';
import { saveAutoDeltaRule, useAutoDelta, useIsResetRules, writeAutoDeltaRule } from '../../rules/page';
import {
  AddButton,
  DeleteButton,
  EditButton,
  PlaceNowButton,
  RowButtons,
  WordButton,
} from '../fields/buttons';
import { RuleRow } from '../fields/RuleRow';
import {
  checkAutoDelta,
  type DeltaErrors,
  type DeltaFields,
  forNextUnderlying,
  initialAutoDeltaRule,
  withChange,
} from './deltaForm';
import { MethodFields } from './MethodFields';
import { TriggerFields } from './TriggerFields';
import { Tutorial } from './Tutorial';

/** Sets the one rule that keeps the calls and the puts of the selected underlying in balance. */
export const AutoDelta = () => {
  const cache = useQueryClient();
  const { atmPrice, instrumentName: underlying } = useInstrumentStoreContext();
  const { setAutoDeltaButtonClicked } = useTimeStoreContext();
  const { data: stored } = useAutoDelta();
  const { data: isReset } = useIsResetRules();
  const [values, setValues] = useState(stored ?? initialAutoDeltaRule);
  const [errors, setErrors] = useState<DeltaErrors>({});
  const [isEditing, setIsEditing] = useState(false);

  const clear = () => {
    setValues(initialAutoDeltaRule);
    setErrors({});
    setIsEditing(false);
  };
  const isLocked = Boolean(stored) && !isEditing;
  useWhenChanged([stored], () => (stored ? setValues(stored) : clear()));
  useWhenChanged([underlying], () => {
    if (!isLocked) setValues(forNextUnderlying);
  });
  useWhenChanged([isReset], () => {
    if (isReset) clear();
  });

  const submitAutoDeltaRule = () => {
    const found = checkAutoDelta(values);
    setErrors(found);
    if (Object.keys(found).length > 0) enqueueSnackbar('Please fix the error fields', { variant: 'error' });
    else if (saveAutoDeltaRule(cache, values)) setIsEditing(false);
  };
  const remove = () => {
    clear();
    writeAutoDeltaRule(cache, null);
  };

  const fields: DeltaFields = {
    values,
    errors,
    isLocked,
    onChange: (change) => setValues(withChange(values, change, atmPrice)),
  };
  return (
    <section aria-label="Auto delta rule">
      <RuleRow sx={{ py: 1, rowGap: 2.25 }}>
        <TriggerFields {...fields} />
        <Tutorial />
      </RuleRow>
      <RuleRow sx={{ pt: 1 }}>
        <MethodFields {...fields} />
        <RowButtons>
          {!stored && (
            <Tooltip title="Add Rule" describeChild>
              <WordButton startIcon={<AddIcon />} onClick={submitAutoDeltaRule}>
                Save
              </WordButton>
            </Tooltip>
          )}
          {isLocked && <EditButton title="Add Rule" onClick={() => setIsEditing(true)} />}
          {stored && isEditing && <AddButton title="Update Rule" onClick={submitAutoDeltaRule} />}
          <DeleteButton title="Delete Rule" onClick={remove} />
          <PlaceNowButton title="Delta Now" onClick={() => setAutoDeltaButtonClicked(true)} />
        </RowButtons>
      </RuleRow>
    </section>
  );
};
