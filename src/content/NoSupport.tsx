import type { SVGProps } from 'react';
import { box, cloud, cogwheel, disc, hole, pill, rod } from './shapes';

const BLUE = '#407bff';
const DARK = '#263238';

type Layer = [colour: string, outline: string, opacity?: number];

const white = (outline: string, opacity: number): Layer => ['#fff', outline, opacity];

/** Every tint is one of the two colours under a white veil. */
const tinted = (colour: string, outline: string, veil: number): Layer[] => [
  [colour, outline],
  white(outline, veil),
];

const lines = (x: number, y: number, lengths: number[], step = 6): string =>
  lengths.map((length, row) => pill(x, y + row * step, length, 2.2)).join('');

/** `x` and `y` are the left foot of the mountain. */
const mountain = (x: number, y: number, width: number, height: number): Layer[] => [
  [BLUE, `M${x} ${y}l${width / 2} ${-height}l${width / 2} ${height}z`],
  ['#000', `M${x + width / 2} ${y - height}l${width / 2} ${height}h${-width * 0.36}z`, 0.2],
];

const landscape = (x: number, y: number, width: number, height: number): Layer[] => [
  ...tinted(BLUE, box(x, y, width, height, 2), 0.5),
  white(disc([x + width * 0.8, y + height * 0.26], height * 0.12), 0.9),
  ...mountain(x + width * 0.44, y + height, width * 0.5, height * 0.45),
  ...mountain(x + width * 0.06, y + height, width * 0.58, height * 0.7),
];

const placeholder = (x: number, y: number, width: number, height: number): Layer[] => {
  const [left, top, right, bottom] = [x + 1, y + 1, x + width - 1, y + height - 1];
  return [
    white(box(x, y, width, height), 0.6),
    [BLUE, rod([left, top], [right, bottom], 1) + rod([left, bottom], [right, top], 1)],
  ];
};

const searchIcon = (x: number, y: number, radius: number): string =>
  disc([x, y], radius) +
  hole([x, y], radius * 0.68) +
  rod([x + radius * 0.75, y + radius * 0.75], [x + radius * 1.5, y + radius * 1.5], radius * 0.4);

const lampAndPlant: Layer[] = [
  ['#e6e6e6', rod([100, 374], [100, 350], 7) + rod([100, 350], [52, 252], 5) + rod([52, 252], [158, 156], 5)],
  ['#e0e0e0', box(65, 373, 71, 9, 4) + disc([100, 350], 6) + disc([54, 251], 6)],
  ['#f0f0f0', disc([196, 190], 13)],
  ['#ebebeb', 'M150 156q-2-8 6-13 8-4 13 2l8 9q28-4 45 16l-52 41q-16-22-10-46z'],
  [
    '#e6e6e6',
    'M411 352q-14-36 2-68 14 34 2 68zM408 352q-34-12-39-46 32 12 39 46zM416 352q6-38 38-50-4 38-38 50z',
  ],
  ['#ebebeb', 'M410 352q-24-24-20-58 22 24 20 58zM414 352q0-36 22-60 2 36-22 60z'],
  ['#e0e0e0', `${box(390, 349, 44, 8, 2)}M393 357h38l-5 26h-28z`],
];

const tools = [0, 1, 2, 3, 4, 5].flatMap((row) => [260, 269].map((x) => box(x, 146 + row * 10, 6, 6, 1)));

const wireframe: Layer[] = [
  ...tinted(BLUE, box(256, 119, 163, 190, 4), 0.8),
  ...tinted(DARK, 'M256 131v-8q0-4 4-4h155q4 0 4 4v8z', 0.6),
  ...tinted(DARK, box(256, 131, 23, 178), 0.8),
  [BLUE, tools.join('')],
  ...tinted(DARK, pill(412, 150, 3.5, 120), 0.6),
  ...placeholder(287, 148, 118, 52),
  ...placeholder(287, 206, 56, 36),
  ...placeholder(349, 206, 56, 36),
  ...tinted(DARK, [287, 349].map((x) => lines(x, 251, [56, 48, 56, 38, 52, 56, 44, 30])).join(''), 0.6),
];

const aroundTheWireframe: Layer[] = [
  ...landscape(236, 108, 44, 32),
  ...tinted(BLUE, 'M394 104h23l10 10v30h-33z', 0.3),
  white('M417 104l10 10h-10z', 0.6),
  white(lines(399, 121, [23, 23, 15]), 0.9),
  [BLUE, cogwheel([232, 168], 18, 9) + hole([232, 168], 7)],
  ...tinted(BLUE, cogwheel([238, 196], 10, 7) + hole([238, 196], 3.5), 0.4),
  [BLUE, 'M235.5 210h5v10h5l-7.5 10-7.5-10h5z'],
  ...tinted(BLUE, `${pill(112, 207, 76, 20)}M128 226h12l-6 7z`, 0.3),
  white(pill(135, 213, 46, 8), 0.7),
  white(searchIcon(124, 216, 4.4), 0.9),
];

const webPage: Layer[] = [
  ...tinted(BLUE, box(89, 243, 238, 150), 0.8),
  ...tinted(BLUE, box(89, 243, 238, 17), 0.3),
  white(pill(96, 247, 172, 9), 0.7),
  ['#000', searchIcon(260, 251, 2.6), 0.3],
  ...[0, 1, 2, 3].flatMap((place): Layer[] => {
    const outline = pill(99 + place * 56, 266, 50, 8);
    return [place === 1 ? [BLUE, outline] : white(outline, 0.8)];
  }),
  ...tinted(BLUE, box(99, 280, 218, 66, 2), 0.4),
  white(cloud(112, 300, 30) + cloud(176, 296, 22) + cloud(278, 302, 30), 0.8),
  ...mountain(236, 346, 76, 36),
  ...mountain(178, 346, 96, 54),
  ...tinted(BLUE, box(106, 318, 60, 69, 3), 0.9),
  ...landscape(111, 323, 50, 36),
  ...tinted(DARK, lines(111, 365, [50, 42, 28]), 0.6),
  ...tinted(DARK, lines(176, 356, [141, 112]) + lines(176, 374, [141, 84]), 0.6),
];

const laptop: Layer[] = [
  [DARK, box(81, 233, 254, 168, 8)],
  [BLUE, disc([208, 238], 1.8)],
  ...webPage,
  [DARK, 'M61 398h293v5q0 9-10 9H71q-10 0-10-9z'],
  white('M184 398h48q0 5-6 5h-36q-6 0-6-5z', 0.3),
];

const elbowArrow: Layer = [BLUE, 'M368 314h5v22q0 6-6 6h-15v5l-11-7.5 11-7.5v5h14q2 0 2-2z'];

/** Back to front. */
const layers = [...lampAndPlant, ...wireframe, ...aroundTheWireframe, ...laptop, elbowArrow];

/** A web page in the making. Its foot lies below the view box, where the square still has room. */
export const NoSupport = (attributes: SVGProps<SVGSVGElement>) => (
  <svg
    xmlns="http://www.w3.org/2000/svg"
    viewBox="0 0 500 400"
    style={{ width: 400, height: 400 }}
    aria-hidden="true"
    {...attributes}
  >
    <ellipse cx={245} cy={412} rx={194} ry={11} fill="#f0f0f0" />
    {layers.map(([colour, outline, opacity]) => (
      <path key={colour + outline} d={outline} fill={colour} opacity={opacity} />
    ))}
    {[296, 306, 316].map((x) => (
      <circle key={x} cx={x} cy={251.5} r={3} fill="#fff" opacity={0.8} />
    ))}
  </svg>
);
