import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import type { ProgramStart } from '../src/main/start';
import type { ClockReading } from '../src/model/clock';

export interface Program {
  process: ChildProcess;
  followClock(reading: ClockReading): void;
}

/** Starts the main process with what it has to know. */
export const startProgram = (start: ProgramStart, env = process.env): Program => {
  const child = fork(join(start.programFolder, 'dist/main.js'), { env });
  child.send(start);
  return {
    process: child,
    followClock: (clock) => {
      if (child.connected) child.send({ clock });
    },
  };
};
