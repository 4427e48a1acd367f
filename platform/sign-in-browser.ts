import type { SignInBrowser, SignInResult } from '#contract/platform/web.ts';
import type { DeviceServices } from './device-services.ts';
import type { HostConnection } from './host-connection.ts';

export function createSignInBrowser(
  connection: HostConnection,
  device: Pick<DeviceServices, 'openSignInPage' | 'signInReturnAddress'>,
): SignInBrowser {
  return {
    returnAddress: device.signInReturnAddress,
    async open(url, redirectUri, state, signal) {
      if (signal?.aborted) return { type: 'dismiss' };
      const returned = listenForReturn(connection, redirectUri, state);
      await connection.call('browser', 'expectReturn', [state]);
      const done = new AbortController();
      const givenUp = device.openSignInPage(url, done.signal).then((): SignInResult => ({ type: 'cancel' }));
      try {
        return await Promise.race([returned.result, givenUp, dismissedBy(signal)]);
      } finally {
        done.abort();
        returned.unlisten();
        connection.call('browser', 'forgetReturn', [state]).catch(() => {});
      }
    },
  };
}

const dismissedBy = (signal: AbortSignal | undefined) =>
  new Promise<SignInResult>((resolve) => {
    signal?.addEventListener('abort', () => resolve({ type: 'dismiss' }), { once: true });
  });

function listenForReturn(connection: HostConnection, redirectUri: string, state: string) {
  const { promise, resolve } = Promise.withResolvers<SignInResult>();
  const unlisten = connection.listen('browser', 'onSignInReturn', ({ url }) => {
    // The account service adds to the state after a "~".
    const returned = new URL(url).searchParams.get('state')?.split('~')[0];
    if (url.startsWith(redirectUri) && returned === state) resolve({ type: 'success', url });
  });
  return { result: promise, unlisten };
}
