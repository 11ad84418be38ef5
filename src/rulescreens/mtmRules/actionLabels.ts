import type { SecondaryBrokerRuleAction } from '../../rules';

export const ACTION_LABEL_MAP: Record<SecondaryBrokerRuleAction, string> = {
  SET_MULTIPLIER: 'Change Mul.',
  ENABLE_AND_SET_MULTIPLIER: 'Enable & Set Mul.',
  EXIT_ALL: 'Exit & Disable',
};
