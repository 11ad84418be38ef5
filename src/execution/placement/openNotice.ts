import { isMarketOpen } from '../../marketdata/page';
import { tellOfOption } from './optionNotice';

const openText = (options: string): string => `${options} may still be open. Check the order book`;
const closedText = (options: string): string => `the market is closed, and ${openText(options)}`;

/** Names an option that exits have left open at an account. `look` follows the market's hours. */
export const createOpenNotice = (account: string, option: string) => {
  const textNow = () => (isMarketOpen() ? openText : closedText);
  let told = textNow();
  let end = tellOfOption(account, option, told);
  return {
    look: (): void => {
      const text = textNow();
      if (text === told) return;
      end();
      told = text;
      end = tellOfOption(account, option, text);
    },
    takeBack: (): void => end(),
  };
};
