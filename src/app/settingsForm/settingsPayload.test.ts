import { expect, it } from 'vitest';
import type { UserSettings } from '../../model/user/records';
import { settingsPayload } from './settingsPayload';

it.each<[UserSettings, UserSettings]>([
  [{}, { strike_range: 10 }],
  [{ strike_range: 25 }, {}],
  [{ strike_range: -5 }, { strike_range: 3 }],
  [{ strike_range: '0' }, { strike_range: 3 }],
  [{ strike_range: 55 }, { strike_range: 40 }],
  [
    {
      strike_range: 10,
      predefined_sl: '-20.5',
      predefined_target: '30',
      auto_refresh_strangle_seconds: '-9',
    },
    { predefined_sl: 20.5, predefined_target: 30, auto_refresh_strangle_seconds: 9 },
  ],
  // Only a limit on the whole account may be a loss.
  [{ strike_range: 10, predefined_mtm_sl: '-5000' }, { predefined_mtm_sl: -5000 }],
  [{ strike_range: 10, predefined_mtm_sl: '', retryOrder: '0', max_strike: '' }, {}],
])('sends %j with the changes %j', (edited, changes) => {
  expect(settingsPayload(edited, 'dark')).toEqual({ ...edited, theme_mode: 'dark', ...changes });
});
