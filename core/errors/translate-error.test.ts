/*
 * Checks the text that users see for thrown values of many shapes, and which of those values reach
 * the error reporter. A table pairs each value with its expected lines, which are compared joined
 * by line breaks, so their order counts. The cases share one array of reported errors that is
 * emptied at the start of each run. A second test pins down which errors count as cancelled by the
 * user.
 */
import { beforeAll, expect, test } from 'vitest';
import { createFailure, failureWords, namedFailure, toldByServer } from '#contract/failure.ts';
import { i18n } from '#core/localization/i18n.ts';
import { AppError } from './app-error.ts';
import { setUserErrorReporter } from './report-error.ts';
import { isCancelledError, translateError } from './translate-error.ts';

const reported: unknown[] = [];

// The expected lines below are English texts, so the language has to be set before the first
// translation.
beforeAll(async () => {
  await i18n.changeLanguage('en-US');
  // Records first and then throws: a case that reports an error thereby also shows that a failing
  // log neither stops the translation nor changes its text.
  setUserErrorReporter((error) => {
    reported.push(error);
    throw new Error('The log is full.');
  });
});

/**
 * A name that doesn't end in "Error" counts as a reason in `reasonOf`. The message, with whatever
 * host it mentions, is then not searched for words of cancelling.
 */
class SystemError extends Error {
  override name = 'ENOTFOUND';
}

const generic = 'Something went wrong. Please try again.';
/**
 * An object can't refer to itself while it is being made, so the cause starts as null and is set
 * on the next line. The walk over the causes has to end by noticing the repeated object, and "odd"
 * is told once.
 */
const looped = Object.assign(new Error('odd'), { cause: null as unknown });
looped.cause = looped;
/**
 * Wraps the innermost object in as many causes as `depth` says: `nested(2, x)` is `{ cause: {
 * cause: x } }`. With `deepestCause` at 6, depths 0 to 5 are looked at, so the reason is found
 * below five wrappers and lost below six.
 */
const nested = (depth: number, innermost: object): object =>
  depth === 0 ? innermost : { cause: nested(depth - 1, innermost) };

// Each row holds a title, the thrown value and the lines in order: the translated reason, then the
// details. For `{ code: 'E', status: 404, message: 'm' }` the detail is joined from its three
// parts to "E: HTTP 404: m". In the last row the AggregateError has no message of its own, and its
// two parts both tell "x", which is kept once.
test.each<[string, unknown, string[]]>([
  ['an expected error', new AppError('errors:ssh.credentialInvalid'), ['Select a valid credential.']],
  ['a text of a service', AppError.fromMessage('Plan expired'), ['Plan expired']],
  ['nothing', undefined, [generic]],
  ['an array', ['x'], [generic]],
  [
    'a refused connection',
    new Error('connect ECONNREFUSED ::1:22'),
    [
      'The server refused the connection. Check the address, port, and whether the service is running.',
      'connect ECONNREFUSED ::1:22',
    ],
  ],
  [
    'a web service that breaks off',
    Object.assign(new Error('other side closed'), { code: 'UND_ERR_SOCKET' }),
    ['The connection has been lost. Reconnect and try again.', 'UND_ERR_SOCKET: other side closed'],
  ],
  [
    'a server that speaks no TLS',
    Object.assign(new Error('wrong version number'), { code: 'ERR_SSL_WRONG_VERSION_NUMBER' }),
    [
      'No secure connection could be made. Check the port, and whether the address begins with http:// or https://.',
      'ERR_SSL_WRONG_VERSION_NUMBER: wrong version number',
    ],
  ],
  [
    'the full disk of this machine',
    Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' }),
    [
      'The device that runs Velmora has no space left. Free some up there and try again.',
      'ENOSPC: no space left on device, write',
    ],
  ],
  [
    'a secret without its key',
    { code: 'secret_unreadable' },
    [
      "A password, key or token that is stored on this device can't be read at the moment. Unlock the system keyring and try again, or enter it again.",
    ],
  ],
  [
    'a status',
    { code: 'E', status: 404, message: 'm' },
    [
      'The requested resource could not be found. Check the service address and whether the resource exists.',
      'E: HTTP 404: m',
    ],
  ],
  ['a status field before a text', { status: 400, message: 'status 404' }, ['HTTP 400: status 404']],
  [
    'a status in a text',
    'HTTP 503',
    ['The service is temporarily unavailable. Please try again later.', 'HTTP 503'],
  ],
  [
    'a refusal in the words of a server, which may name anything',
    createFailure('The command failed.', {
      code: toldByServer,
      theirWords: 'No such container: timeout-worker',
    }),
    ['No such container: timeout-worker'],
  ],
  [
    'a command that may go on without its connection',
    new Error(failureWords.commandCutOff),
    ['The connection broke off. The server may go on with it: look again once you are connected.'],
  ],
  [
    'a host whose name tells of something else',
    new SystemError('getaddrinfo ENOTFOUND cancelled-certificate.example'),
    [
      'The server could not be found. Check the address and your network connection.',
      'getaddrinfo ENOTFOUND cancelled-certificate.example',
    ],
  ],
  [
    'the full disk of a server',
    createFailure(failureWords.diskFull, { code: 'ENOSPC', theirWords: '/home/tester/a' }),
    [
      'There is not enough storage space. Free up some space and try again.',
      'ENOSPC: no space left',
      '/home/tester/a',
    ],
  ],
  [
    'a failure with a name and a place',
    new Error('told elsewhere', {
      cause: namedFailure('proxy_login_refused', {
        place: { kind: 'proxy', name: 'Office' },
        theirWords: 'a:1',
      }),
    }),
    ['The proxy “Office” refused the user name or password.', 'told elsewhere', 'a:1'],
  ],
  [
    'a status under its name',
    namedFailure('http_status', { values: { status: 404 } }),
    [
      'The requested resource could not be found. Check the service address and whether the resource exists.',
      'The service answered with HTTP 404.',
    ],
  ],
  [
    'a line of a library',
    Object.assign(new Error('i/o error, read'), { code: 'EIO' }),
    [generic, 'EIO: i/o error, read'],
  ],
  [
    'a deep cause',
    nested(5, { code: 'ssh_auth_failed' }),
    ['SSH authentication failed. Check the username and password, then try again.', 'ssh_auth_failed'],
  ],
  ['a cause too deep', nested(6, { code: 'ssh_auth_failed' }), [generic]],
  ['a loop', looped, ['odd']],
  [
    'equal causes',
    new AppError('errors:generic', {}, { cause: new AggregateError([new Error('x'), 'x']) }),
    [generic, 'x'],
  ],
])('%s is told as the user needs it', (_, error, lines) => {
  // The array outlives a single case, so what the previous one reported has to go first.
  reported.length = 0;
  expect(translateError(error)).toBe(lines.join('\n'));
  // Only an AppError without a cause is expected and stays out of the log. Anything else is
  // reported once, as the outermost value and not as its cause.
  const expected = error instanceof AppError && !error.cause;
  expect(reported).toEqual(expected ? [] : [error]);
});

// The last two errors hold "cancelled" as a whole word in their messages. They still don't count,
// because a code or a telling name takes the place of the message in the search.
test('only whole words cancel, and no names of hosts and files', () => {
  // The outer object says nothing itself; the name is found one step down the chain of causes.
  expect(isCancelledError({ cause: { name: 'AbortError' } })).toBe(true);
  expect(isCancelledError(new Error('Upload canceled'))).toBe(true);
  // "cancellation" shares only its beginning with the words that are looked for, so a failure to
  // cancel isn't taken for a cancelled action.
  expect(isCancelledError(new Error('cancellation failed'))).toBe(false);
  expect(isCancelledError(Object.assign(new Error('cancelled.txt'), { code: 'ENOENT' }))).toBe(false);
  expect(isCancelledError(new SystemError('getaddrinfo ENOTFOUND cancelled.example'))).toBe(false);
});
