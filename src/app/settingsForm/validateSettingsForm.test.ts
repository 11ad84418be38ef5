import { describe, expect, it } from 'vitest';
import type { UserSettings } from '../../model/user/records';
import type { SettingsFormErrors } from '../settingStore';
import { validateSettingsForm } from './validateSettingsForm';

const protectedOrders = { open_order_type: 'Market Protection' };

describe('what is wrong with settings', () => {
  it.each<[UserSettings, number | undefined, Partial<SettingsFormErrors>]>([
    [{}, 0, {}],
    [{ predefined_mtm_target: '-2000' }, -1500.5, { target: 'Value must be greater than -1500.50.' }],
    [{ predefined_mtm_sl: '-1000' }, -1500.5, { sl: 'Value must be lesser than -1500.50.' }],
    [{ predefined_mtm_sl: '-2000', predefined_mtm_target: 0 }, -1500.5, {}],
    [{ predefined_mtm_target: '' }, 250, {}],
    [
      { predefined_mtm_target: '500' },
      undefined,
      { target: 'Current MTM not available. Please wait for data.' },
    ],
    // A 0 from the service means that no limit is set; a 0 that was typed is a limit.
    [{ predefined_mtm_target: 0 }, 250, {}],
    [{ predefined_mtm_target: '0' }, 250, { target: 'Value must be greater than 250.00.' }],

    [{ ...protectedOrders, limit_price: 50 }, 0, {}],
    [{ ...protectedOrders, limit_price: 0 }, 0, { limit: 'Market Protection % is required. ' }],
    // The percentage is checked for every type of order.
    [{ limit_price: 60 }, 0, { limit: 'Market Protection % should be lesser or equal to 50.' }],

    [{ autoReconcile: 0, reconcileAfter: 1 }, 0, {}],
    [{ autoReconcile: '1', reconcileAfter: 5 }, 0, {}],
    [{ autoReconcile: 1, reconcileAfter: 4 }, 0, { reconcileAfter: 'Time should be greater than 5' }],
    [{ autoReconcile: 1, reconcileAfter: 0 }, 0, { reconcileAfter: 'Time is required. ' }],

    [
      { is_auto_refresh_strangle: 1, auto_refresh_strangle_seconds: 0 },
      0,
      { auto_refresh_strangle_seconds: 'Time should be greater than or equal to 5' },
    ],
    [{ is_auto_refresh_strangle: 1 }, 0, { auto_refresh_strangle_seconds: 'Time is required.' }],
    [{ is_auto_refresh_strangle: 0, auto_refresh_strangle_seconds: 1 }, 0, {}],
  ])('%j at an MTM of %d: %j', (settings, mtm, errors) => {
    const none = {
      target: null,
      sl: null,
      limit: null,
      reconcileAfter: null,
      auto_refresh_strangle_seconds: null,
    };
    expect(validateSettingsForm(settings, mtm)).toEqual({ ...none, ...errors });
  });
});
