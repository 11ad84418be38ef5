/** Outlines that both drawings use, as path data. */

type Point = [x: number, y: number];

const polygon = (corners: Point[]): string =>
  `M${corners.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`).join('L')}z`;

const around = ([x, y]: Point, radius: number, turns: number): Point => [
  x + radius * Math.cos(turns * 2 * Math.PI),
  y + radius * Math.sin(turns * 2 * Math.PI),
];

export const box = (x: number, y: number, width: number, height: number, radius = 0): string => {
  const corner = (dx: number, dy: number) => `a${radius} ${radius} 0 0 1 ${dx * radius} ${dy * radius}`;
  const [across, down] = [width - 2 * radius, height - 2 * radius];
  return `M${x + radius} ${y}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}z`;
};

export const pill = (x: number, y: number, width: number, height: number): string =>
  box(x, y, width, height, Math.min(width, height) / 2);

export const disc = ([x, y]: Point, radius: number): string =>
  pill(x - radius, y - radius, 2 * radius, 2 * radius);

/** A circle that runs the other way round, and so leaves a hole in the shape to which it is added. */
export const hole = ([x, y]: Point, radius: number): string =>
  `M${x - radius} ${y}a${radius} ${radius} 0 0 0 ${2 * radius} 0a${radius} ${radius} 0 0 0 ${-2 * radius} 0z`;

/** A straight line with round ends. */
export const rod = (from: Point, to: Point, width: number): string => {
  const across = Math.atan2(to[1] - from[1], to[0] - from[0]) / (2 * Math.PI) + 0.25;
  const side = (end: Point, turns: number) => around(end, width / 2, across + turns);
  const shaft = polygon([side(from, 0), side(from, 0.5), side(to, 0.5), side(to, 0)]);
  return shaft + disc(from, width / 2) + disc(to, width / 2);
};

export const cogwheel = (centre: Point, radius: number, teeth: number): string =>
  polygon(
    Array.from({ length: teeth }, (_, tooth) => [
      around(centre, radius * 0.78, tooth / teeth),
      around(centre, radius, (tooth + 0.12) / teeth),
      around(centre, radius, (tooth + 0.46) / teeth),
      around(centre, radius * 0.78, (tooth + 0.58) / teeth),
    ]).flat(),
  );

export const dashedRing = (centre: Point, radius: number, dashes: number, width: number): string =>
  Array.from({ length: dashes }, (_, dash) =>
    rod(around(centre, radius, dash / dashes), around(centre, radius, (dash + 0.45) / dashes), width),
  ).join('');

/** `x` and `y` are the left end of the cloud's flat underside. */
export const cloud = (x: number, y: number, width: number): string => {
  const unit = width / 10;
  return (
    pill(x, y - 2.6 * unit, width, 2.6 * unit) +
    disc([x + 3.4 * unit, y - 2.8 * unit], 1.9 * unit) +
    disc([x + 6 * unit, y - 3.2 * unit], 2.4 * unit)
  );
};
