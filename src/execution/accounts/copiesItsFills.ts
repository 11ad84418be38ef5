import { type BrokerAccount, BrokersAlias, isOn } from '../../model';

/**
 * Whether the primary's order stream copies every fill to the family, also those of the program's own orders. Such
 * orders go out at the primary alone: placed on the family as well, they would stand there twice.
 */
export const copiesItsFills = (primary: BrokerAccount | undefined): boolean =>
  isOn(primary?.isDirectCopy) &&
  (primary?.brokerName === BrokersAlias.XTS || primary?.brokerName === BrokersAlias.KAMBALA);
