import type { MtmQtyCode } from '../../rules';

/** The number that a typed level is; nothing for any other text. Commas that group its digits do not count. */
export const readLevel = (text: string): number | undefined => {
  const digits = text.trim().replaceAll(',', '');
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(digits) ? Number(digits) : undefined;
};

export const fractions = [
  ['1', '1'],
  ['0.75', '3/4'],
  ['0.67', '2/3'],
  ['0.5', '1/2'],
  ['0.33', '1/3'],
  ['0.25', '1/4'],
] as const;

export interface MtmCodeOption {
  code: MtmQtyCode;
  label: string;
}

const group = (label: string, prefix: string, letter = '') => ({
  label,
  options: fractions.map(
    ([share, text]): MtmCodeOption => ({
      code: letter ? `${share} ${letter}` : share,
      label: `${prefix} ${text}`,
    }),
  ),
});

/** What can be done when a level is reached, as the menus offer it. */
export const mtmCodeGroups = [
  group('Exit', 'E'),
  group('Add', 'A', 'A'),
  group('Sold Pos.', 'S-E', 'S'),
  group('Loss Pos.', 'L-E', 'L'),
  group('Buy Pos.', 'B-E', 'B'),
];

/** The target's menu names the exits of one kind of position a second time, right behind the exits of all. */
const wholeSideExits: MtmCodeOption[] = [
  { code: '1 B', label: 'Buy Pos.' },
  { code: '1 S', label: 'Sell Pos.' },
  { code: '1 L', label: 'Loss Pos.' },
];

export const targetCodeGroups = mtmCodeGroups.map((each, place) =>
  place === 0 ? { ...each, options: [...each.options, ...wholeSideExits] } : each,
);
