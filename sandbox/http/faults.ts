import type { Random } from '../random';

/** What can go wrong with one request. */
export const faultKinds = [
  /** Answers with a failure, in the service's own words and form. */
  'refuse',
  /** Does the work and answers late. */
  'late',
  /** Does the work late and answers then, as when the request has been long on its way. */
  'slow',
  /** Does the work and closes the connection without an answer. */
  'dropReply',
  /** Closes the connection before the request is read. */
  'dropRequest',
  /** Does the work and answers with bytes that mean nothing. */
  'garbage',
  /** Sends an order or trade event a second time; used by the order sockets. */
  'repeatEvent',
] as const;
export type FaultKind = (typeof faultKinds)[number];

export interface Fault {
  kind: FaultKind;
  /** The only requests that fail: text within "METHOD /path", or a pattern. */
  on?: string | RegExp;
  /** Chance of each request to fail, under the seed; 1 when absent. */
  chance?: number;
  /** How many requests fail before the fault is over; no end when absent. */
  times?: number;
  /** For `refuse`: the message, and the HTTP status where it is not the service's own. */
  message?: string;
  status?: number;
  /** For `late`, `slow` and `repeatEvent`: milliseconds. */
  delay?: number;
}

/** The switches of every service's faults. */
export class Faults {
  #faults = new Map<string, Set<Fault>>();

  constructor(private readonly random: Random) {}

  /** Switches a fault on for a service. Returns what switches it off. Of all that fit a request, the first counts. */
  set(service: string, fault: Fault, { isFirst = false } = {}): () => void {
    const faults = [...(this.#faults.get(service) ?? [])];
    this.#faults.set(service, new Set(isFirst ? [fault, ...faults] : [...faults, fault]));
    return () => void this.#faults.get(service)?.delete(fault);
  }

  clear(): void {
    this.#faults.clear();
  }

  /** The fault that a request ("POST /xts/…") or an event of a socket meets, if any. */
  draw(service: string, what: string): Fault | undefined {
    const faults = this.#faults.get(service);
    if (!faults?.size) return undefined;
    for (const fault of faults) {
      if (fault.kind === 'repeatEvent' && what.includes('/')) continue;
      if (fault.on && !(typeof fault.on === 'string' ? what.includes(fault.on) : fault.on.test(what)))
        continue;
      if (fault.chance !== undefined && this.random() >= fault.chance) continue;
      if (fault.times !== undefined && --fault.times <= 0) faults.delete(fault);
      return fault;
    }
    return undefined;
  }
}
