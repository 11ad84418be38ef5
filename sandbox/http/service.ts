import type { IncomingMessage } from 'node:http';
import { Refusal, refuseUnless } from '../refusal';

export interface Answer {
  status: number;
  text: string | Buffer;
  /** Content type; JSON when absent. */
  type?: string;
  headers?: Record<string, string>;
}

/** One outside service. */
export interface Service {
  /** The first part of the path below which the service answers, and the name of its fault switches. */
  name: string;
  answer(request: ServiceRequest): Answer;
  /** Answers a refusal in the service's own form. */
  refuse(message: string, status?: number): Answer;
}

export const failure = (status: number, message: string): Answer => json({ message }, status);

export const json = (body: unknown, status = 200): Answer => ({ status, text: JSON.stringify(body) });

export type Handler = (request: ServiceRequest) => Answer;

/** The given calls below a path. */
export const callsBelow = (path: string, calls: Record<string, Handler>): Record<string, Handler> =>
  Object.fromEntries(
    Object.entries(calls).map(([call, handler]) => [call.replace(' ', ` ${path}`), handler]),
  );

/**
 * A service from a table of its calls. A key is the method and the path, such as "GET /orders"; an asterisk
 * at the end stands for the one or two last parts of a path, which the handler finds in `request.parts`.
 */
export const serviceOf = (
  name: string,
  calls: Record<string, Handler>,
  refuse: Service['refuse'],
): Service => {
  const find = (request: ServiceRequest): Handler | undefined => {
    let call = `${request.method} ${request.path}`;
    let handler = calls[call];
    while (!handler && request.parts.length < 2 && call.lastIndexOf('/') > call.indexOf('/')) {
      const end = call.lastIndexOf('/');
      request.parts.unshift(decodeURIComponent(call.slice(end + 1)));
      call = call.slice(0, end);
      handler = calls[`${call}/*`];
    }
    return handler;
  };
  return {
    name,
    refuse,
    answer: (request) => {
      try {
        const handler = find(request);
        refuseUnless(handler, `Nothing answers ${request.method} ${request.path}`, 404);
        return handler(request);
      } catch (error) {
        if (error instanceof Refusal) return refuse(error.message, error.status);
        console.error(error);
        return refuse('The sandbox has failed; its console says why', 500);
      }
    },
  };
};

export type Fields = Record<string, unknown>;

export class ServiceRequest {
  /** The path below the service's own, without the query. */
  readonly path: string;
  /** The query as it was written, without the question mark. */
  readonly queryText: string;
  /** What stands for the asterisk of the call. */
  readonly parts: string[] = [];
  #query: URLSearchParams | undefined;

  constructor(
    private readonly message: IncomingMessage,
    url: string,
    /** The body. */
    readonly text: string,
  ) {
    const end = url.indexOf('?');
    this.path = end < 0 ? url : url.slice(0, end);
    this.queryText = end < 0 ? '' : url.slice(end + 1);
  }

  get method(): string {
    return this.message.method ?? '';
  }

  header(name: string): string {
    return String(this.message.headers[name] ?? '');
  }

  get query(): URLSearchParams {
    this.#query ??= new URLSearchParams(this.queryText);
    return this.#query;
  }

  /** The body as a record of JSON. */
  json(): Fields {
    this.#expectType('application/json');
    return parseFields(this.text);
  }

  /** The body as form fields. */
  form(): Record<string, string> {
    this.#expectType('application/x-www-form-urlencoded');
    return Object.fromEntries(new URLSearchParams(this.text));
  }

  #expectType(type: string): void {
    refuseUnless(this.header('content-type').startsWith(type), `Content-Type must be ${type}`, 415);
  }
}

/** A JSON text that must hold a record. */
export const parseFields = (text: string): Fields => {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Refusal('The body is not valid JSON', 400);
  }
  refuseUnless(value && typeof value === 'object' && !Array.isArray(value), 'The body must be a record', 400);
  return value as Fields;
};

/** The values that a field may have: a list of them, or a test. */
export type Rule = readonly unknown[] | ((value: unknown) => boolean);

export const isText = (value: unknown): boolean => typeof value === 'string';
export const isFilled = (value: unknown): boolean => typeof value === 'string' && value !== '';
export const isNumber = (value: unknown): boolean => typeof value === 'number' && Number.isFinite(value);
export const isNumberText = (value: unknown): boolean => isFilled(value) && Number.isFinite(Number(value));

/**
 * Refuses a record that lacks a field, has one too many or holds a wrong value. A rule whose name ends with
 * a question mark is for a field that may be absent.
 */
export const checkFields = (record: Fields, rules: Record<string, Rule>): void => {
  for (const [name, rule] of Object.entries(rules)) {
    const isOptional = name.endsWith('?');
    const field = isOptional ? name.slice(0, -1) : name;
    const value = record[field];
    if (value === undefined && isOptional) continue;
    refuseUnless(value !== undefined, `${field} is required`);
    const isRight = typeof rule === 'function' ? rule(value) : rule.includes(value);
    refuseUnless(isRight, `${field} has an invalid value`);
  }
  for (const field of Object.keys(record)) {
    refuseUnless(field in rules || `${field}?` in rules, `${field} is not allowed`);
  }
};
