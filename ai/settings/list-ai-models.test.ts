/*
 * Checks that a provider's key stays where it belongs when listing models fails. One test replaces
 * the HTTP client with a fixed refusal, the other runs the real client against a local server.
 * Both install their own platform before they ask, because listAIModels takes its client from
 * there.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import { setUserErrorReporter } from '#core/errors/report-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { httpClient } from '#host/http-client.ts';
import { installPlatform } from '#platform/platform.ts';
import { createBuiltinProfile } from './builtin-profile.ts';
import { listAIModels } from './list-ai-models.host.ts';

test('the user sees why a provider refuses, and the log nothing of the key that it repeats', async () => {
  const body = JSON.stringify({ error: { message: 'There is no key my-key-1.' } });
  const http = { request: async () => ({ status: 401, headers: {}, body }) };
  installPlatform({ http, build: {} } as unknown as Platform);
  const logged: Error[] = [];
  setUserErrorReporter((error) => logged.push(error as Error));

  const profile = { ...createBuiltinProfile('openai', 'mine'), apiKey: 'my-key-1' };
  const error = await listAIModels(profile).catch((reason) => reason);
  expect(translateError(error)).toContain('There is no key my-key-1.');
  expect(logged).toHaveLength(1);
  // The stack is checked as well, since it usually begins with the message.
  expect(`${logged[0]?.message} ${logged[0]?.stack}`).not.toContain('my-key-1');
});

test.each(['openai', 'anthropic'] as const)('a redirect takes no key elsewhere (%s)', async (kind) => {
  const asked: string[] = [];
  const service = createServer(({ url = '', headers }, answer) => {
    asked.push(url);
    expect(JSON.stringify(headers)).toContain('my-key-1');
    // The target is on the same server, so a client that followed it would show up as a second
    // entry in asked.
    answer.writeHead(302, { location: `/elsewhere` }).end();
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(service, 'listening');
  const { port } = service.address() as AddressInfo;
  installPlatform({ http: httpClient, build: {} } as unknown as Platform);

  const baseUrl = `http://127.0.0.1:${port}`;
  const profile = { ...createBuiltinProfile(kind, 'mine'), apiKey: 'my-key-1', baseUrl };
  // A 302 lies outside 200 to 299 and is therefore an error to listAIModels.
  await expect(listAIModels(profile)).rejects.toThrow();
  expect(asked).toHaveLength(1);
  service.close();
});
