import { readFileSync } from 'node:fs';
import example from '../settings.example.json';
import type { DeploymentSettings } from '../src/model/deployment';

type Settings = Record<string, unknown>;

/** The example has every key, with a comment and a value of the right kind. So the settings are checked against it. */
const complete: DeploymentSettings = example;

/** The settings of this installation. Fails with one line that names the first key that is wrong. */
export const readSettings = (path: string): DeploymentSettings => {
  const settings = parse(path);
  if (!isRecord(settings)) throw new Error(`${path} must hold an object, as settings.example.json does`);
  const fault = findFault(settings, complete as unknown as Settings, '') ?? webAddressFault(settings);
  if (fault) throw new Error(`${path}: ${fault}`);
  return settings as unknown as DeploymentSettings;
};

/** Checks the pages' address, which may begin with http:, because the program serves them here without TLS. */
const webAddressFault = (settings: Settings): string | undefined => {
  const { webAddress } = settings.app as DeploymentSettings['app'];
  if (!webAddress || /^https?:$/.test(schemeOf(webAddress) || '')) return undefined;
  return '"app.webAddress" must be an address that begins with https: or http:';
};

const parse = (path: string): unknown => {
  try {
    // The decoder drops the byte-order mark that editors on Windows put in front.
    return JSON.parse(new TextDecoder().decode(readFileSync(path)));
  } catch (error) {
    throw new Error(`${path} cannot be read: ${error instanceof Error ? error.message : error}`);
  }
};

const findFault = (
  settings: Settings,
  rule: Settings,
  place: string,
  isAllOptional = false,
): string | undefined => {
  const isComment = (key: string) => key.startsWith('//');
  const unknown = Object.keys(settings).find((key) => !(key in rule) && !isComment(key));
  if (unknown) return `"${place}${unknown}" is not a setting`;

  for (const [key, model] of Object.entries(rule)) {
    if (isComment(key)) continue;
    const name = `"${place}${key}"`;
    const value = settings[key];
    const isOptional = isAllOptional || String(rule[`// ${key}`]).startsWith('Optional');
    if (value === undefined || (value === '' && typeof model === 'string')) {
      if (isOptional) continue;
      return `${name} is ${value === '' ? 'empty' : 'missing'}`;
    }
    const fault = kindFault(value, model);
    if (fault) return `${name} ${fault}`;
    if (isRecord(model)) {
      const inner = findFault(value as Settings, model, `${place}${key}.`, isOptional);
      if (inner) return inner;
    }
  }
};

const kindFault = (value: unknown, model: unknown): string | undefined => {
  if (Array.isArray(model)) {
    const isTextList = Array.isArray(value) && value.every((entry) => typeof entry === 'string');
    return isTextList ? undefined : 'must be a list of texts';
  }
  if (isRecord(model)) return isRecord(value) ? undefined : 'must be an object';
  if (typeof value !== 'string') return 'must be a text';
  const [scheme] = /^(http|ws)(?=s:)/.exec(String(model)) ?? [];
  return !scheme || schemeOf(value) === `${scheme}s:`
    ? undefined
    : `must be an address that begins with ${scheme}s:`;
};

const schemeOf = (address: string) => URL.canParse(address) && new URL(address).protocol;

const isRecord = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
