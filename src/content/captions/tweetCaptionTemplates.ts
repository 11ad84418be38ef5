import { deployment, formatIST, indianCurrencyFormatter, now } from '../../model';
import type { CaptionFigures } from '../records';
import { choosePool } from './choosePool';

/** Lengths count UTF-16 units. */
const LONGEST_POST = 280;
const SHORTENED_CAPTION = 75;

const formatSignedRupee = (amount: number | null | undefined): string => {
  if (!amount) return '₹0';
  return `${amount > 0 ? '+' : '-'}₹${indianCurrencyFormatter(Math.abs(amount))}`;
};

const inBrackets = (time: number | null | undefined): string => ` (${time ? formatIST(time) : '-'})`;

/** Half an emoji at the cut is dropped, because it could not be percent-encoded. */
const shorten = (caption: string): string =>
  `${caption.slice(0, SHORTENED_CAPTION).replace(/\p{Surrogate}$/u, '')}...`;

const footer = (): string => {
  const { xAccountHandle, xHashtag } = deployment().app;
  return [xAccountHandle, xHashtag, '#Trading', '#Options'].filter(Boolean).join(' ');
};

/** The text of a post about the day: a caption that fits it, its figures and the hashtags. */
export const generateTweetCaption = (figures: CaptionFigures): string => {
  const pool = choosePool(figures, new Date(now()).getDay());
  const caption = pool[Math.floor(Math.random() * pool.length)]!;
  const post = (firstLine: string, highTime = '', lowTime = '') =>
    [
      firstLine,
      '',
      `💰 MTM : ${formatSignedRupee(figures.current)}`,
      `🚀 High: ${formatSignedRupee(figures.high)}${highTime}`,
      `🔻 Low : ${formatSignedRupee(figures.low)}${lowTime}`,
      '',
      footer(),
    ].join('\n');
  const full = post(caption, inBrackets(figures.highTime), inBrackets(figures.lowTime));
  return full.length > LONGEST_POST ? post(shorten(caption)) : full;
};
