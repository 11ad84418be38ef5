import { removeLocalStorageData } from '../../model/page';
import { storedMtmSlTarget } from '../../rules';

/** The MTM stop loss and target of an earlier session must not end the new one. */
export const forgetMtmLimits = (): void => {
  removeLocalStorageData(storedMtmSlTarget('SL'));
  removeLocalStorageData(storedMtmSlTarget('Target'));
};
