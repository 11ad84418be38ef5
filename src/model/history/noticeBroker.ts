/** Phrases in which notices name a broker account. NAME stands for the account's label, a blank for any white space. */
const phrases = [
  'broker NAME is not connected',
  'for (?:(?:secondary|primary) broker )?NAME as per user',
  'found in (?:(?:secondary|primary) broker )?NAME for reconciliation',
  'data found for NAME\\.',
  'orders found for NAME\\.',
  'mismatch found for NAME\\.',
  'reconciliation orders for NAME\\.',
  'reconciled for NAME\\.',
  'reconciling for NAME\\.',
  'positions for NAME refreshed',
  'refresh positions for NAME',
  '(?:SL|Target) Triggered for NAME',
  'Exit triggered for broker NAME',
  'Multiplier (?:calculated and )?updated for broker NAME',
  '^NAME (?:cleared successfully|has no open positions)',
  '^NAME\\s*:\\s*(?:BUY|SELL) Order Failed',
].map((phrase) => new RegExp(phrase.replaceAll(' ', '\\s+').replace('NAME', '([\\w-]+)'), 'i'));

const stopWords = ['the', 'all', 'open', 'some', 'your', 'manual', 'broker'];

const brokerWords = [
  'Zerodha',
  'Kotak',
  'AngleOne',
  'AngelOne',
  'NirmalBang',
  'Kambala',
  'Upstox',
  'XTS',
  'PaperTrade',
  'Greek',
  'MultiTrade',
];

/** The broker account that a notice is about: the given one, else the account or broker that the text names. */
export const extractBrokerFromMessage = (
  message: string | null | undefined,
  brokerId?: string | number | null,
): string | undefined => {
  const given = String(brokerId ?? '').trim();
  if (given) return given;
  if (!message) return undefined;

  for (const phrase of phrases) {
    const name = message.match(phrase)?.[1];
    if (name && !stopWords.includes(name.toLowerCase())) return name;
  }
  return brokerWords.find((word) => new RegExp(`\\b${word}\\b`, 'i').test(message));
};
