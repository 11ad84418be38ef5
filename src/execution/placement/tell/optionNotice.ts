import { createStandingNotice } from '../../../marketdata/page';

interface Line {
  notice: ReturnType<typeof createStandingNotice>;
  options: string[];
}

/** The lines of the standing notice, by account and by what they say. */
const lines = new Map<string, Line>();

type TextOf = (options: string) => string;

const draw = (account: string, { notice, options }: Line, textOf: TextOf): void => {
  const list = [...new Set(options)].sort().join(', ');
  if (list) notice.show(textOf(list), account);
  else notice.takeDown();
};

/**
 * Says the same of several options of an account in one line of the standing notice. Accounts with the same options
 * share the line. Answers a function that takes the option out again.
 */
export const tellOfOption = (account: string, option: string, textOf: TextOf): (() => void) => {
  const key = `${account} ${textOf('')}`;
  const line = lines.get(key) ?? { notice: createStandingNotice(), options: [] };
  lines.set(key, line);
  const drawSoon = () => queueMicrotask(() => draw(account, line, textOf));
  line.options.push(option);
  drawSoon();
  let isTold = true;
  return () => {
    if (!isTold) return;
    isTold = false;
    line.options.splice(line.options.indexOf(option), 1);
    drawSoon();
  };
};

/** Says one thing at a time of an option, or nothing. */
export const createOptionNotice = (account: string, option: string) => {
  let told: string | undefined;
  let takeBack = () => {};
  return (textOf: TextOf | undefined): void => {
    const text = textOf?.('');
    if (text === told) return;
    told = text;
    takeBack();
    takeBack = textOf ? tellOfOption(account, option, textOf) : () => {};
  };
};
