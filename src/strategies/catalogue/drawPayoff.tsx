import { Fragment, type SVGProps } from 'react';

/** The plot reaches from 10 to 70 both ways; profit lies above this height. */
const ZERO = 40;
const GREY = '#C0C2C7';

type Side = 'profit' | 'loss';

export const ICON_COLOURS: Record<Side, string> = { profit: '#16A34A', loss: '#DC2626' };

/** The shades of each side from top to bottom: strong far from the zero line, pale at it, also on a dark background. */
const SHADES: Record<Side, SVGProps<SVGStopElement>[]> = {
  profit: [
    { stopColor: ICON_COLOURS.profit, stopOpacity: 0.5 },
    { stopColor: '#EBFFF2', stopOpacity: 0.1 },
  ],
  loss: [
    { stopColor: '#FFF4F4', stopOpacity: 0.1 },
    { stopColor: ICON_COLOURS.loss, stopOpacity: 0.5 },
  ],
};

interface Point {
  x: number;
  y: number;
  /** The control point of a curve that ends here. */
  bend?: string;
}

const readPoints = (outline: string): Point[] =>
  [...outline.matchAll(/(?:Q(\S+) )?(\d+),(\d+)/g)].map(([, bend, x, y]) => ({
    x: Number(x),
    y: Number(y),
    bend,
  }));

const withBreakEvens = (points: Point[]): Point[] =>
  points.flatMap((to, place) => {
    const from = points[place - 1];
    if (!from || (from.y - ZERO) * (to.y - ZERO) >= 0) return [to];
    return [{ x: from.x + ((to.x - from.x) * (ZERO - from.y)) / (to.y - from.y), y: ZERO }, to];
  });

/** The line, cut wherever it meets the zero line. */
const stretchesOf = (points: Point[]): Point[][] => {
  const stretches: Point[][] = [[]];
  for (const point of points) {
    stretches.at(-1)!.push(point);
    if (point.y === ZERO) stretches.push([point]);
  }
  return stretches;
};

const pathOf = (stretch: Point[]): string =>
  stretch.map(({ x, y, bend }, place) => `${place === 0 ? 'M' : bend ? `Q${bend} ` : 'L'}${x},${y}`).join('');

/** The side of the zero line on which a stretch lies; nothing for a stretch that runs along the line. */
const sideOf = (stretch: Point[]): Side | undefined => {
  const point = stretch.find(({ y }) => y !== ZERO);
  return point && (point.y < ZERO ? 'profit' : 'loss');
};

/**
 * Makes the icon of a payoff line. `outline` lists its corners from left to right as "x,y"; "Qx,y" before a corner
 * bends the way to it. `name` keeps the icon's gradients apart from all others on the page.
 */
export const drawPayoff = (name: string, outline: string, alongZero: Side = 'profit') => {
  const stretches = stretchesOf(withBreakEvens(readPoints(outline))).map((points) => ({
    side: sideOf(points),
    line: pathOf(points),
    wayBack: `V${ZERO}H${points[0]!.x}Z`,
  }));
  const zones = stretches
    .filter(({ side }) => side)
    .map((zone, place) => ({ ...zone, id: name + 'ABCDE'[place] }));

  return (attributes?: SVGProps<SVGSVGElement>) => (
    <svg viewBox="0 0 80 80" width={80} height={80} fill="none" aria-hidden="true" {...attributes}>
      {zones.map(({ id, side, line, wayBack }) => (
        <Fragment key={id}>
          <linearGradient id={id} x2={0} y2={1}>
            <stop {...SHADES[side!][0]} />
            <stop offset={1} {...SHADES[side!][1]} />
          </linearGradient>
          <path d={line + wayBack} fill={`url(#${id})`} />
        </Fragment>
      ))}
      <path d="M10,10V70" stroke={GREY} strokeWidth={0.5} />
      <path d={`M10,${ZERO}H70`} stroke={GREY} strokeWidth={0.5} strokeDasharray="2 2" />
      {stretches.map(({ side = alongZero, line }) => (
        <path key={line} d={line} stroke={ICON_COLOURS[side]} />
      ))}
    </svg>
  );
};
