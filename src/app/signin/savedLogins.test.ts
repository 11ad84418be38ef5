import { beforeEach, expect, it } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model';
import { encipherLogin, matchingLogins, readSavedLogins } from './savedLogins';

beforeEach(() =>
  applyDeploymentSettings({
    account: { secretKey: 'SavedLoginsKey00000000000000000000000000' },
  } as DeploymentSettings),
);

// Written by OpenSSL: enc -aes-256-cbc -md md5.
const asha =
  'U2FsdGVkX18KO1+kY3q9q5B8j6A9ekdLrMpXUMcOHEUEfyAZEX7krKZIg9ACiGi/uDnle1fS91nhdaq6HhA7bvFtJFeOmQeCjO8KiAzW9Mc=';
const listOfThree =
  'U2FsdGVkX1/IxAe+ex5cYJXXboMGFumEMgmovP591Ezyz8UhRL/y5kn90IQuuyVYXIwPeDbfCoJxnOTkRJ+UgcMsjDtmm/RbuAKcEI5IL8DJ5Tl2ZS+KMWH4YQcQsfS8fLrKmzRapzjXQrAdOYBlocjXjSbgB6PEve2r4lqMPLE=';
const passwordOnly = 'U2FsdGVkX19yTePjYK7RYlzZHMENf991pUnTzBmn7GPm6BiG6oJVkpndrnYVN7UH';

const ravi = { email: 'ravi@example.com', password: 'r1' };

it.each([
  ['no file', null, []],
  ['an entry that cannot be read, beside others', [{ email: 'x@y.z', data: 'damaged' }, ravi], [ravi]],
  ['a bare entry', [asha], [{ email: 'Asha@Example.com', password: 'pä ss', updatedAt: 7 }]],
  [
    'an entry with its own time',
    [{ email: 'asha@example.com', data: asha, updatedAt: 9 }],
    [{ email: 'Asha@Example.com', password: 'pä ss', updatedAt: 9 }],
  ],
  [
    'an entry whose e-mail stands outside',
    [{ email: 'x@y.z', data: passwordOnly }],
    [{ email: 'x@y.z', password: 'only' }],
  ],
  ['one text for all logins', listOfThree, [ravi, { email: 'ASHA@example.com', password: '' }]],
  ['one text for one login', asha, [{ email: 'Asha@Example.com' }]],
  [
    'two entries of one e-mail, the newer first',
    [{ email: 'RAVI@example.com', password: 'new' }, 42, null, ravi],
    [{ email: 'RAVI@example.com', password: 'new' }],
  ],
])('reads %s', (_, content, logins) => expect(readSavedLogins(content)).toMatchObject(logins));

it('enciphers what it reads, differently every time', () => {
  const login = { email: 'Asha@example.com', password: ' “x” ' };
  const [one, other] = [encipherLogin(login), encipherLogin(login)];
  expect(readSavedLogins([one])).toMatchObject([login]);
  expect(one).not.toBe(other);
  expect(atob(one!)).toMatch(/^Salted__/);
});

it('offers what contains the typed text', () => {
  const logins = [ravi, { email: 'Asha@Example.com', password: '' }];
  expect(matchingLogins(logins, ' ASHA')).toEqual([logins[1]]);
  expect(matchingLogins(logins, '  ')).toEqual(logins);
});
