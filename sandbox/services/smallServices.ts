import type { SandboxClock } from '../clock';
import { failure, json, type Service, serviceOf } from '../http/service';
import { refuseUnless } from '../refusal';

const refuse: Service['refuse'] = (message, status = 400) => failure(status, message);

/** The web page whose date header is the reference clock. */
export const referenceClock = (clock: SandboxClock): Service => {
  const answer = () => ({
    status: 200,
    text: '',
    type: 'text/html',
    headers: { Date: new Date(clock.now() + clock.referenceAhead).toUTCString() },
  });
  return serviceOf('time', { 'HEAD ': answer, 'GET ': answer }, refuse);
};

/** Tells a caller its public address. */
export const ipEcho = (): Service =>
  serviceOf('ip', { 'GET ': () => ({ status: 200, text: '203.0.113.7', type: 'text/plain' }) }, refuse);

export const logToken = 'sandbox-log-token';

/** The hosted log service. It keeps every line, so that a test can look for secrets there. */
export const logService = (lines: unknown[]): Service =>
  serviceOf(
    'logs',
    {
      'POST ': (request) => {
        refuseUnless(request.header('authorization') === `Bearer ${logToken}`, 'Unknown token', 403);
        const sent: unknown = JSON.parse(request.text);
        refuseUnless(Array.isArray(sent), 'The body must be a list of lines');
        lines.push(...sent);
        return json({}, 202);
      },
    },
    refuse,
  );
