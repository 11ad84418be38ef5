import { useId } from 'react';
import { box, cloud, cogwheel, dashedRing, disc, hole, pill, rod } from './shapes';

const gradients = {
  pale: ['#f4f8ff', '#d9e6fd'],
  navy: ['#34478a', '#16204d'],
  blue: ['#5b9bff', '#2f62dd'],
  coral: ['#ff9085', '#f4605f'],
  red: ['#d9464f', '#a92c40'],
  pink: ['#ffe0d8', '#ffbdb4'],
};
const lightBlues = { strong: '#8db8fb', middle: '#b0cffd', faint: '#dbe9ff' };
const flatColours = { ...lightBlues, white: '#fff' };

type Layer = [colour: keyof typeof gradients | keyof typeof flatColours, outline: string, opacity?: number];

const slab = (y: number): Layer[] => [
  ['pink', box(2230, y, 900, 210, 24)],
  ['coral', box(2230, y + 28, 900, 154)],
  ['pink', disc([3030, y + 105], 26) + disc([2940, y + 105], 26)],
];

const cog = (x: number, y: number, radius: number, teeth: number): Layer[] => [
  ['strong', dashedRing([x, y], radius + 60, teeth * 2, 16), 0.3],
  ['strong', cogwheel([x, y], radius, teeth)],
  ['faint', disc([x, y], radius * 0.38)],
];

const rowAt = (row: number) => 1400 + row * 104;
const leftBars = [270, 190, 240, 150, 280, 210, 160, 250, 200, 130];
const codeLines: [indent: number, length: number][] = [
  [0, 620],
  [1, 820],
  [2, 520],
  [2, 880],
  [1, 380],
  [1, 960],
  [2, 700],
  [3, 760],
  [1, 460],
  [0, 260],
];

const laptop: Layer[] = [
  ['navy', box(960, 1230, 1960, 1330, 70)],
  ['blue', box(1030, 1300, 1820, 1190, 24)],
  ['navy', box(790, 2540, 2300, 120, 56)],
  ['middle', box(1430, 1350, 12, 1090)],
  ['middle', leftBars.map((length, row) => pill(1095, rowAt(row), length, 40)).join('')],
  ['strong', codeLines.map((_, row) => pill(1490, rowAt(row), 56, 40)).join('')],
  [
    'middle',
    codeLines.map(([indent, length], row) => pill(1600 + indent * 90, rowAt(row), length, 40)).join(''),
  ],
  ['faint', 'M2480 1322h318q30 0 30 30v230h-14v-226q0-20-20-20h-314z'],
];

const magnifier: Layer[] = [
  ['white', disc([2390, 1900], 350), 0.5],
  ['navy', rod([2680, 2190], [2830, 2340], 80) + rod([2840, 2350], [3190, 2700], 150)],
  ['navy', disc([2390, 1900], 410) + hole([2390, 1900], 340)],
  ['faint', 'M2110 1860a283 283 0 0 1 230-238l7 40a243 243 0 0 0-197 204z'],
  ['strong', rod([2900, 2366], [3120, 2586], 22)],
];

const furniture: Layer[] = [
  ['strong', rod([640, 2810], [560, 3230], 36) + rod([840, 2810], [920, 3230], 36)],
  ['strong', rod([600, 3060], [880, 3060], 26)],
  ['middle', pill(540, 2760, 400, 70)],
  ['strong', rod([1400, 2600], [1400, 3230], 34)],
  ['strong', rod([1400, 2980], [1270, 3230], 30) + rod([1400, 2980], [1560, 3230], 30)],
  ['faint', pill(1130, 2570, 520, 44)],
];

const man: Layer[] = [
  ['navy', rod([740, 2670], [1110, 2700], 170) + rod([1120, 2710], [1130, 3110], 130)],
  ['navy', 'M1066 3120h130l110 56q26 14 26 44h-266z'],
  ['blue', pill(1060, 3214, 278, 32)],
  ['navy', rod([700, 2670], [1020, 2740], 180) + rod([1030, 2750], [940, 3110], 134)],
  ['navy', 'M874 3120h132l108 56q26 14 26 44H874z'],
  ['blue', pill(868, 3214, 278, 32)],
  ['pink', rod([800, 2060], [780, 2180], 84)],
  ['coral', 'M590 2640q-10-330 90-450 50-56 130-40 90 20 100 130l-20 360q-150 44-300 0z'],
  ['pink', `${disc([830, 1980], 118)}M936 1960l44 66-52 16z`],
  ['navy', 'M730 2050q-64-110 4-186 74-70 190-30 52 20 40 72-66 24-136 14-4 56-38 60-22 6-20 56z'],
  ['pink', rod([1130, 2490], [1240, 2516], 58)],
  ['red', rod([790, 2270], [890, 2470], 112) + rod([890, 2470], [1110, 2486], 96)],
  ['faint', pill(1176, 2526, 340, 56) + rod([1496, 2566], [1582, 2298], 68)],
  ['navy', `${pill(1190, 2540, 320, 32)}M1480 2566l84-270q6-18 24-12t12 22l-84 266z`],
];

/** Back to front. */
const layers: Layer[] = [
  ['pale', disc([1855, 1855], 1800)],
  ['red', box(2290, 900, 780, 980)],
  ...[860, 1120, 1380, 1640].flatMap(slab),
  ...cog(2340, 790, 150, 8),
  ...cog(2780, 720, 230, 10),
  ...laptop,
  ...magnifier,
  ['middle', cloud(680, 1060, 720)],
  ...furniture,
  ...man,
];

interface NoDataFoundIllustrationProps {
  /** Colour of the background. */
  fill?: string;
  width?: number | string;
  height?: number | string;
}

/** A man who searches a screen in vain. */
export const NoDataFoundIllustration = ({
  fill = '#0b0e14',
  width = 'auto',
  height = 'auto',
}: NoDataFoundIllustrationProps) => {
  const id = useId();
  const paint = (colour: Layer[0]) =>
    colour in gradients ? `url(#${id}${colour})` : flatColours[colour as keyof typeof flatColours];
  return (
    <svg
      xmlns="http://www.w3.org/2000/svg"
      viewBox="0 0 3710 3710"
      width={width}
      height={height}
      aria-hidden="true"
    >
      <defs>
        {Object.entries(gradients).map(([name, [from, to]]) => (
          <linearGradient key={name} id={id + name} x2="0.6" y2="1">
            <stop stopColor={from} />
            <stop offset="1" stopColor={to} />
          </linearGradient>
        ))}
      </defs>
      <path d="M0 0h3710v3710H0z" fill={fill} />
      {layers.map(([colour, outline, opacity]) => (
        <path key={outline} d={outline} fill={paint(colour)} opacity={opacity} />
      ))}
    </svg>
  );
};
