import * as http from 'node:http';
import * as https from 'node:https';
import { limitAnswer } from '#modules/velmora-ssh/connection/limit-answer.ts';
import { leadThrough, readWebProxy, type WebProxy } from '#modules/velmora-ssh/connection/web-connection.ts';
import { connectionLost, ModelError, reasonIn } from './model-error.ts';
import type { ModelAccess } from './protocol.ts';

/** Models may think for minutes without a word. */
const silenceLimit = 10 * 60_000;
const connectLimit = 20_000;
const reasonLimit = 800;

/** Posts JSON and gives the answer, which streams. Whatever else the service says is an error. */
export async function sendRequest(
  address: string,
  headers: Record<string, string>,
  body: string,
  access: Pick<ModelAccess, 'apiKey' | 'userAgent' | 'httpProxy'>,
  signal: AbortSignal,
): Promise<http.IncomingMessage> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new ModelError('This is not the address of a model service.', false);
  }
  const { request } = url.protocol === 'https:' ? https : http;
  const { httpProxy: proxy, userAgent } = access;
  const bytes = Buffer.from(body);
  const agent = agentFor(url.protocol, proxy);
  const send = () =>
    new Promise<http.IncomingMessage>((resolve, reject) => {
      const options = {
        method: 'POST',
        agent,
        headers: {
          'content-type': 'application/json',
          accept: 'text/event-stream, application/json',
          'content-length': bytes.length,
          'user-agent': userAgent,
          ...headers,
        },
      };
      const sent = request(url, options, resolve);
      limitAnswer(sent);
      // Without an error, and so without Node's own way with signals: the connection may already wait for the next
      // request, where nobody listens to errors.
      const cancel = () => {
        sent.destroy();
        // While it still waits for its connection, nothing else would tell.
        reject(signal.reason);
      };
      signal.addEventListener('abort', cancel);
      let isAnswered = false;
      sent.on('response', () => {
        isAnswered = true;
      });
      const giveUp = () => sent.destroy(new ModelError('The model service timed out.', false));
      const timer = setTimeout(giveUp, connectLimit);
      const rest = () => clearTimeout(timer);
      sent
        .on('socket', (socket) => {
          if (socket.connecting) socket.once('connect', rest);
          else rest();
        })
        .on('close', () => signal.removeEventListener('abort', cancel))
        .on('error', (error) => {
          rest();
          if (signal.aborted) return reject(signal.reason);
          // The service had hung up on a connection that was kept for this.
          if (
            !isAnswered &&
            sent.reusedSocket &&
            /ECONNRESET|EPIPE/.test((error as NodeJS.ErrnoException).code ?? '')
          )
            return resolve(send());
          reject(connectFailure(error, proxy));
        })
        .setTimeout(silenceLimit, () => sent.destroy(new ModelError('The model service timed out.', true)))
        .end(bytes);
    });
  signal.throwIfAborted();
  const response = await send();
  // A signal that aborts when all has been read finds nobody else who listens, which would end the host.
  response.on('error', () => {});
  const status = response.statusCode ?? 0;
  // A wrong address often leads to a web page.
  if (status === 200 && !/json|html/.test(response.headers['content-type'] ?? '')) return response;
  const said = reasonOf(await readStart(response));
  const reason = withoutSecrets(said, [access.apiKey, proxy]);
  const passes = status === 408 || status === 429 || status >= 500;
  const retryAfter = Number(response.headers['retry-after']) * 1000 || undefined;
  throw new ModelError(`HTTP ${status}: ${reason}`, passes, status, retryAfter);
}

const agents = new Map<string, http.Agent>();

/** Keeps connections: each step of a piece of work would otherwise begin with a new one. */
function agentFor(protocol: string, proxy: string): http.Agent {
  const key = `${protocol} ${proxy}`;
  const known = agents.get(key);
  if (known) return known;
  const isSecure = protocol === 'https:';
  const agent = isSecure
    ? new https.Agent({ keepAlive: true })
    : new http.Agent({ keepAlive: true, proxyEnv: proxy ? { HTTP_PROXY: proxy } : {} });
  if (isSecure) leadThrough(agent, proxy ? readProxy(proxy) : null, true);
  agents.set(key, agent);
  return agent;
}

function readProxy(address: string): WebProxy {
  const url = URL.parse(address);
  const { username = '', password = '' } = url ?? {};
  if (url) Object.assign(url, { username: '', password: '' });
  return readWebProxy({
    proxyEnabled: true,
    proxyUrl: url?.href ?? address,
    proxyUsername: decodeURIComponent(username),
    proxyPassword: decodeURIComponent(password),
  }) as WebProxy;
}

/** Another try helps only where the connection was there and broke. */
function connectFailure(error: Error, proxy: string): ModelError {
  if (error instanceof ModelError) return error;
  // Node tries several addresses of a name and joins their errors in one without a message.
  const { code = '', message } = (
    error instanceof AggregateError ? error.errors[0] : error
  ) as NodeJS.ErrnoException;
  if (/^(ECONNRESET|EPIPE)$/.test(code)) return connectionLost();
  const reason = withoutSecrets(message, [proxy]);
  const known = reason.includes(code) ? reason : `${code}: ${reason}`;
  return new ModelError(`No connection to the model service: ${known}`, code === 'EAI_AGAIN');
}

async function readStart(response: http.IncomingMessage): Promise<string> {
  let text = '';
  try {
    for await (const chunk of response.setEncoding('utf8')) {
      text += chunk;
      if (text.length > 64 * 1024) break;
    }
  } catch {
    // What came until then tells enough.
  }
  return text;
}

function reasonOf(body: string): string {
  try {
    const answer = JSON.parse(body);
    return (reasonIn(answer.error ?? answer) || body).slice(0, reasonLimit);
  } catch {
    return body.trim().slice(0, reasonLimit);
  }
}

/** Some services repeat the key that they refuse. */
function withoutSecrets(text: string, secrets: string[]): string {
  return secrets.reduce((rest, secret) => (secret ? rest.replaceAll(secret, '***') : rest), text);
}
