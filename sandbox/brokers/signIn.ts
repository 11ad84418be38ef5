import type { BrokersAlias } from '../../src/model';
import { isRightCode } from '../exchange/oneTimeCode';
import type { TradingAccount } from '../exchange/tradingAccount';
import type { Answer, Handler, ServiceRequest } from '../http/service';
import { refuseUnless } from '../refusal';

/** The codes that the brokers' own login pages hand out. Each buys one session. */
export class SignIns {
  #accounts = new Map<string, TradingAccount>();
  #count = 0;

  grant(account: TradingAccount): string {
    const code = `${account.clientCode}-code-${++this.#count}`;
    this.#accounts.set(code, account);
    return code;
  }

  /** The client of a code, if the proof that comes with it is right; the code is then used up. */
  redeem(
    broker: BrokersAlias,
    code: string,
    isProven: (account: TradingAccount) => boolean,
  ): TradingAccount | undefined {
    const account = this.#accounts.get(code);
    if (account?.broker !== broker || !isProven(account)) return undefined;
    this.#accounts.delete(code);
    return account;
  }
}

interface LoginPage {
  broker: BrokersAlias;
  /** The client on whose behalf the program asks, by the address of the page. */
  client(query: URLSearchParams): TradingAccount | undefined;
  /** Where the browser goes with the code. */
  returnAddress(code: string, query: URLSearchParams): string;
  needsOneTimeCode?: boolean;
}

/** A broker's login page. It answers a GET with its form and a POST of the form with the way back. */
export const loginPage =
  (signIns: SignIns, { broker, client, returnAddress, needsOneTimeCode }: LoginPage): Handler =>
  (request) => {
    const account = client(request.query);
    refuseUnless(account, 'This program is not registered with the broker');
    if (request.method === 'GET') return formPage(broker, '');
    const complaint = complaintAbout(account, request, needsOneTimeCode);
    if (complaint) return formPage(broker, complaint);
    const address = returnAddress(signIns.grant(account), request.query);
    return { status: 303, text: '', headers: { Location: address } };
  };

const complaintAbout = (
  account: TradingAccount,
  request: ServiceRequest,
  needsOneTimeCode = false,
): string => {
  const { user_id, password, otp } = request.form();
  const { credentials } = account;
  if (user_id !== credentials.interactiveUserId || password !== credentials.password)
    return 'Invalid user id or password';
  return (needsOneTimeCode || otp) && !isRightCode(account, otp) ? 'Invalid one-time code' : '';
};

/** A form that a password manager has filled sends itself. */
const formPage = (broker: string, complaint: string): Answer => ({
  status: 200,
  type: 'text/html; charset=utf-8',
  text: `<!doctype html>
<title>${broker} login</title>
<body style="font: 16px sans-serif; display: grid; place-content: center; min-height: 90vh">
<form method="post" style="display: grid; gap: 12px; width: 280px">
  <h1 style="font-size: 20px">${broker} login</h1>
  <strong role="alert">${complaint}</strong>
  <input name="user_id" placeholder="User id" required>
  <input name="password" type="password" placeholder="Password" required>
  <input name="otp" placeholder="One-time code" autocomplete="one-time-code">
  <button>Login</button>
</form>
<script>
  const form = document.forms[0];
  let sending;
  form.addEventListener('change', (event) => {
    clearTimeout(sending);
    if (!event.isTrusted) sending = setTimeout(() => form.reportValidity() && form.submit(), 500);
  });
</script>`,
});
