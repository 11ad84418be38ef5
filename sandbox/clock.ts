import { EventEmitter } from 'node:events';
import { type ClockReading, followClock, now } from '../src/model/clock';

/**
 * The market's clock. The program's own clock follows it at once when both run in one process; another
 * process hands each reading of the `change` event to `followClock`.
 */
export class SandboxClock extends EventEmitter<{ change: [ClockReading] }> {
  /** Milliseconds that the reference clock is ahead, as it is when the machine's own clock is slow. */
  referenceAhead = 0;
  #reading: ClockReading;

  constructor(time: number) {
    super();
    this.#reading = { time, at: Date.now(), rate: 1 };
    followClock(this.#reading);
  }

  now(): number {
    return now();
  }

  /** What another process needs to show the same time. */
  reading(): ClockReading {
    return this.#reading;
  }

  stand(): void {
    this.run(0);
  }

  /** Lets the clock run at so many seconds per second. */
  run(rate = 1): void {
    this.#set({ time: now(), at: Date.now(), rate });
  }

  /** Shows another time from now on; a standing clock stays standing. */
  jump(time: number | string): void {
    this.#set({ time: new Date(time).getTime(), at: Date.now(), rate: this.#reading.rate });
  }

  /** Gives the program the system's time back. */
  end(): void {
    followClock();
  }

  #set(reading: ClockReading): void {
    this.#reading = reading;
    followClock(reading);
    this.emit('change', reading);
  }
}
