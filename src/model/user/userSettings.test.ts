import { describe, expect, it } from 'vitest';
import type { UserSettings } from './records';
import { setting } from './userSettings';

describe('a setting as the program acts on it', () => {
  it.each<[UserSettings | null, Parameters<typeof setting>[1], unknown]>([
    [null, 'hedge_interval', 5],
    [{ hedge_interval: '' }, 'hedge_interval', 5],
    [{ hedge_interval: '7' }, 'hedge_interval', 7],
    // For a plain number field 0 means that nothing is set, whether it comes back as a number or as text.
    [{ max_quantity: '0' }, 'max_quantity', null],
    [{ lot_multiplier: 0 }, 'lot_multiplier', 1],
    // For the next settings 0 is a choice of the user.
    [{}, 'retryOrder', 2],
    [{ retryOrder: 0 }, 'retryOrder', 0],
    [{ retryOrder: '0' }, 'retryOrder', 0],
    [{ max_strike: 0 }, 'max_strike', 0],
    [{ max_strike: '' }, 'max_strike', null],
    [{ max_strike: -2 }, 'max_strike', -2],
    [{ initial_move_to: 'far' }, 'initial_move_to', 3],
    [{ auto_refresh_strangle_seconds: 3 }, 'auto_refresh_strangle_seconds', 5],
    [{ auto_refresh_strangle_seconds: 9 }, 'auto_refresh_strangle_seconds', 9],
    // A trailing stop loss never moves away from the market.
    [{ trail_mtm_amount: '-500' }, 'trail_mtm_amount', 500],
    [{ is_hedge: '1' }, 'is_hedge', true],
    [{ isNetWise: '0' }, 'isNetWise', false],
    // If yesterday's positions were hidden by default, an exit would leave them open.
    [{}, 'isNetWise', true],
    [{ isNetWise: '' }, 'isNetWise', true],
    [{ is_trailing: true }, 'is_trailing', true],
    [{ sl_quantity: null }, 'sl_quantity', '1 E'],
    [{ theme_mode: 'dark' }, 'theme_mode', 'dark'],
    [{}, 'theme_mode', 'light'],
    [{ time_in_force: 'GTC' }, 'time_in_force', 'Day'],
  ])('%j: %s is %j', (settings, key, value) => {
    expect(setting(settings, key)).toBe(value);
  });
});
