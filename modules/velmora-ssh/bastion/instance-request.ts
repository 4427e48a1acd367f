import { once } from 'node:events';
import * as http from 'node:http';
import * as https from 'node:https';
import type { Socket } from 'node:net';
import { createFailure } from '#contract/failure.ts';
import { requireModestJSON } from '#contract/foreign-json.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { limitAnswer } from '#modules/velmora-ssh/connection/limit-answer.ts';
import { readBody } from '#modules/velmora-ssh/connection/read-body.ts';
import { instanceAddress } from './instance-address.ts';
import { instanceHeaders } from './instance-headers.ts';
import { openInstanceSocket } from './instance-socket.ts';

/** Far more than the longest list of assets. */
const answerLimit = 16 * 1024 * 1024;
/** Of 20,000 assets. */
const mostValues = 250_000;

/** The body of a 2xx answer. The body sent is JSON, or "" for none. */
export async function requestInstance(
  access: BastionAccess,
  method: 'GET' | 'POST',
  path: string,
  body: string,
  signal: AbortSignal,
): Promise<string> {
  const url = instanceAddress(access.baseUrl, path);
  const headers = {
    accept: 'application/json',
    ...(body && { 'content-type': 'application/json' }),
    ...instanceHeaders(access),
  };
  const socket = await openInstanceSocket(access, url, signal);
  try {
    return await unlessAborted(signal, exchange(socket, url, { method, headers }, body));
  } finally {
    socket.destroy();
  }
}

/**
 * Redirects count as refusals, too: followed, they would carry the token to whatever address they name, and none
 * of the requests expects one.
 */
export function refusal({ statusCode: status = 0, headers }: http.IncomingMessage, asked: URL): Error {
  const target = URL.parse(headers.location ?? '', asked.href);
  const theirWords = headers.location && target ? `-> ${target.origin}` : '';
  const failure = createFailure(`HTTP ${status}`, { code: 'http_status', theirWords, values: { status } });
  return Object.assign(failure, { status });
}

async function exchange(socket: Socket, url: URL, options: http.RequestOptions, body: string) {
  const { request: send } = url.protocol === 'https:' ? https : http;
  const request = send(url, { ...options, createConnection: () => socket });
  limitAnswer(request);
  // What follows the head may be wrong, too, before anybody has it. The response reports it.
  request.on('error', () => {});
  request.end(body);
  const [response] = (await once(request, 'response')) as [http.IncomingMessage];
  const status = response.statusCode ?? 0;
  if (status < 200 || status > 299) throw refusal(response, url);
  const text = String(await readBody(response, answerLimit));
  requireModestJSON(text, mostValues);
  return text;
}
