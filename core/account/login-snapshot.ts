/*
 * Takes the signed snapshot off the address that a sign-in returns to, and checks that it answers
 * the request this app has made. The parser runs first and gives back the address with the bare
 * state. The verifier goes from length and form to the signature and then to the claims, so no
 * claim is read before the signature fits.
 */
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';
import { decodeBase64, decodeTokenPart } from './decode-token.ts';
import type { OfficialUser } from './official-account-record.ts';

/** Who has signed in, as the account service tells it. It is bound to one sign-in, and signed. */
export interface LoginSnapshot {
  sub: string;
  user: OfficialUser;
}

export interface ExpectedLogin {
  state: string;
  nonce: string;
  challenge: string;
  redirectUri: string;
}

const maxLength = 16_384;
/** Seconds. */
const maxLifetime = 300;
const maxClockDifference = 30;

/** The account service adds the snapshot to the state, behind a "~". */
export function parseClientLoginReturnURL(returnUrl: string): { url: string; snapshot: string } {
  const url = new URL(returnUrl);
  // "abc~h.p.s" gives the state "abc" and the snapshot "h.p.s". Without a "~" the snapshot is
  // empty, and the verifier refuses it.
  const [state = '', ...rest] = (url.searchParams.get('state') ?? '').split('~');
  url.searchParams.set('state', state);
  return { url: url.href, snapshot: rest.join('~') };
}

export async function verifyClientLoginSnapshot(
  snapshot: string,
  expected: ExpectedLogin,
): Promise<LoginSnapshot> {
  const parts = snapshot.length <= maxLength ? snapshot.split('.') : [];
  const [header = '', payload = '', signature = ''] = parts;
  if (parts.length !== 3) throw invalid();
  const { alg, typ } = decodeTokenPart(header);
  if (alg !== 'EdDSA' || typ !== 'velmora-login+jwt') throw invalid();
  if (!(await isSigned(`${header}.${payload}`, signature))) throw invalid();

  const claims = decodeTokenPart(payload);
  const wanted = { ...expected, iss: 'velmora-license', aud: 'velmora-native-login' };
  // The names in `ExpectedLogin` are the claims' own names, so a new field there demands a new
  // claim.
  const isOurs = Object.entries(wanted).every(([name, value]) => claims[name] === value);
  const { sub, user, iat, exp } = claims;
  if (!isOurs || !sub || user?.id !== sub || !isCurrent(iat, exp)) throw invalid();
  return { sub, user };
}

function isCurrent(iat: unknown, exp: unknown): boolean {
  if (!Number.isSafeInteger(iat) || !Number.isSafeInteger(exp)) return false;
  const [from, until] = [iat as number, exp as number];
  const now = Math.floor(Date.now() / 1000);
  // At second 1000 an `iat` of 1030 passes and 1031 doesn't, while an `exp` of 1000 is already
  // over: only the start gets leeway.
  return until > now && from <= now + maxClockDifference && until > from && until - from <= maxLifetime;
}

async function isSigned(text: string, signature: string): Promise<boolean> {
  const publicKey = decodeBase64(platform().build.accountSnapshotKey);
  const key = await crypto.subtle.importKey('raw', publicKey, 'Ed25519', false, ['verify']);
  return crypto.subtle.verify('Ed25519', key, decodeBase64(signature), new TextEncoder().encode(text));
}

const invalid = (): AppError => new AppError('errors:account.validationFailed');
