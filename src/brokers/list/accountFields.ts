import { type BrokerAccount, isOn } from '../../model';
import { levelRefusal } from '../../rules/page';
import type { AccountChange } from '../../shell/account';

/** The settings of an account that have a dialog of their own, and the field behind each. */
export const accountFields = {
  Multiplier: 'multiplier',
  SL: 'sl',
  Target: 'target',
  'Order Per Second': 'rate_limit',
  CopyTo: 'copy_to',
  'Third Party Lower Copy': 'thirdPartyLowerCopy',
  'Client Code': 'client_code',
  'Binary V4': 'isBinaryV4',
} as const;

export type FieldAction = keyof typeof accountFields;

/** The values of a dialog as they were typed. An index without a multiplier of its own has null. */
export interface FieldValues {
  value: string;
  nifty: string | null;
  sensex: string | null;
}

const textOf = (value: number | null | undefined): string | null => value?.toString() ?? null;

export const prefill = (account: BrokerAccount, action: FieldAction): FieldValues => {
  const indices = { nifty: textOf(account.nifty_multiplier), sensex: textOf(account.sensex_multiplier) };
  const field = accountFields[action];
  if (field === 'multiplier' || field === 'client_code')
    return { ...indices, value: String(account[field] ?? '') };
  if (field === 'isBinaryV4' || field === 'thirdPartyLowerCopy')
    return { ...indices, value: isOn(account[field]) ? '1' : '0' };
  return { ...indices, value: String(account[field] ?? 0) };
};

/** Why a typed number is refused; nothing when it is accepted, as empty text is. The account's MTM may be unknown. */
export const refusalOf = (action: FieldAction, text: string | null, mtm?: number): string | undefined => {
  if (action === 'Client Code' || !text?.trim()) return undefined;
  if (!/^\s*[-+]?(\d+\.?\d*|\.\d+)\s*$/.test(text)) return 'Enter a valid number';
  // 0 switches a limit off.
  if (action === 'SL' || action === 'Target')
    return Number(text) === 0 ? undefined : levelRefusal(action, Number(text), mtm);
  const mayBeNegative = action === 'CopyTo';
  return Number(text) < 0 && !mayBeNegative ? 'Cannot be negative' : undefined;
};

const numberOf = (text: string | null): number | null => (text?.trim() ? Number(text) : null);

/** The change that is sent to the account service; nothing while a field is refused. */
export const changeOf = (
  id: number,
  action: FieldAction,
  { value, nifty, sensex }: FieldValues,
  mtm: number | undefined,
): AccountChange | undefined => {
  const typed = action === 'Multiplier' ? [value, nifty, sensex] : [value];
  if (typed.some((text) => refusalOf(action, text, mtm))) return undefined;
  if (action === 'Client Code') return { id, client_code: value };
  if (action !== 'Multiplier') return { id, [accountFields[action]]: numberOf(value) };
  return {
    id,
    multiplier: numberOf(value),
    nifty_multiplier: numberOf(nifty) || null,
    sensex_multiplier: numberOf(sensex) || null,
  };
};
