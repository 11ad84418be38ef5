import type { OneWayChannels } from '../shell/channels';

type Check = (value: unknown) => boolean;
type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isText: Check = (value) => typeof value === 'string';
const isNumber: Check = (value) => typeof value === 'number';
const isId: Check = (value) => isNumber(value) || (isText(value) && value !== '');
const oneOf =
  (...choices: unknown[]): Check =>
  (value) =>
    choices.includes(value);
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || value === null || check(value);
const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check);
const recordOf =
  (fields: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) && Object.entries(fields).every(([name, check]) => check(value[name]));

const isNotice: Check = (value) =>
  isText(value) ||
  recordOf({
    message: isText,
    options: optional(
      recordOf({
        variant: optional(oneOf('error', 'warning', 'success', 'info', 'default')),
        key: optional(isId),
        brokerId: optional(isText),
      }),
    ),
  })(value);

const isMultiplierUpdate = recordOf({
  id: isId,
  multiplier: optional(isNumber),
  nifty_multiplier: optional(isNumber),
  sensex_multiplier: optional(isNumber),
});

/** The checks for those channels whose messages go on to another window. */
const relayed = {
  'enqueue-snackbar': isNotice,
  'show-snackbar': isNotice,
  'execute-exit-clicked': isId,
  'mtmhistory-window-selectedBroker': isId,
  'update-broker-multiplier': (value) =>
    isMultiplierUpdate(value) ||
    listOf(isMultiplierUpdate)(value) ||
    recordOf({ data: listOf(isMultiplierUpdate) })(value),
  'window-b-positions': recordOf({ positions: listOf(isRecord), instrumentQuotes: isRecord }),
  'spot-window-data': recordOf({ atmValues: isRecord, indexMetrics: isRecord, instrumentQuotes: isRecord }),
  'position-window-data': recordOf({ brokerData: optional(listOf(isRecord)) }),
  'mtmhistory-window-data': recordOf({
    primaryBroker: optional(isRecord),
    data: optional(listOf(isRecord)),
    backupData: optional(listOf(isRecord)),
  }),
} satisfies Partial<Record<keyof OneWayChannels, Check>>;

export type RelayedChannel = keyof typeof relayed;

/** A wrong value would put the page that draws it on its error screen, even the main page with all its stop losses. */
export const isTaken = (channel: RelayedChannel, value: unknown): boolean => relayed[channel](value);
