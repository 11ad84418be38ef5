import { now } from '../../../model';

let lines: string[] = [];
let dawn = 0;

/** What has happened, for whoever has to explain a broken law. No law reads it. */
export const diary = {
  begin: (title: string) => {
    lines = [title];
  },
  /** The seconds of the lines count from here. */
  dawn: () => {
    dawn = now();
  },
  note: (line: string) => void lines.push(`${((now() - dawn) / 1000).toFixed(2)} ${line}`),
  text: () => `${lines.join('\n')}\n`,
};
