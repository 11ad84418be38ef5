import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

interface Incoming {
  id?: number;
  sessionId?: string;
  method?: keyof Events;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** The private line to the browser engine: JSON texts that end in a zero byte. */
export class EnginePipe {
  /** Speaks with the engine as a whole. */
  readonly browser: EngineSession;
  #sessions = new Map<string, EngineSession>();
  #pending = new Map<number, { settle: (result: unknown) => void; fail: (error: Error) => void }>();
  #lastId = 0;
  #partial: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    this.browser = this.session();
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('close', () => this.#end());
    // Writing fails when the engine has ended, but the end of the input already tells that.
    output.on('error', () => {});
  }

  /** Speaks with one page or worker that the engine has attached. */
  session(id = ''): EngineSession {
    const session = new EngineSession((method, params) => this.#send(id, method, params));
    this.#sessions.set(id, session);
    return session;
  }

  #send(sessionId: string, method: string, params: unknown): Promise<unknown> {
    this.#lastId += 1;
    const id = this.#lastId;
    const message = { id, method, params, ...(sessionId && { sessionId }) };
    return new Promise((settle, fail) => {
      if (!this.output.writable) return fail(new Error('The browser engine has ended.'));
      this.#pending.set(id, { settle, fail });
      this.output.write(`${JSON.stringify(message)}\0`);
    });
  }

  #read(chunk: Buffer) {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#partial.push(chunk.subarray(start, end));
      this.#receive(JSON.parse(Buffer.concat(this.#partial).toString()));
      this.#partial = [];
      start = end + 1;
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start));
  }

  #receive({ id, sessionId = '', method, params, result, error }: Incoming) {
    if (method) {
      this.#sessions.get(sessionId)?.emit(method, params);
      if (method === 'Target.detachedFromTarget') {
        this.#sessions.delete((params as Protocol.Target.DetachedFromTargetEvent).sessionId);
      }
      return;
    }
    const call = this.#pending.get(id ?? 0);
    this.#pending.delete(id ?? 0);
    if (error) call?.fail(new Error(error.message));
    else call?.settle(result);
  }

  #end() {
    for (const { fail } of this.#pending.values()) fail(new Error('The browser engine has ended.'));
    this.#pending.clear();
  }
}

export class EngineSession {
  #listeners = new Map<string, ((params: never) => void)[]>();

  constructor(private readonly transmit: (method: string, params: unknown) => Promise<unknown>) {}

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.transmit(method, params) as Promise<Commands[Method]['returnType']>;
  }

  /** Sends a command whose answer does not matter, also to a page that may be closing. */
  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name][0]) => void): void {
    this.#listeners.set(name, [...(this.#listeners.get(name) ?? []), listener]);
  }

  emit(name: string, params: unknown): void {
    for (const listener of this.#listeners.get(name) ?? []) listener(params as never);
  }
}
