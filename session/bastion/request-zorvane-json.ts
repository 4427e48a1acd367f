/*
 * Sends requests to an instance through the platform's native SSH module and turns the answers
 * into JSON. Each request made by `requestZorvaneJSON` also updates the shared `wantsSignIn` of
 * its instance, while `reachZorvane` only tests the line and leaves that state alone. Both pass on
 * the same connection settings, picked from the profile.
 */
import type { BastionAccess, BastionAnswers, BastionBodies } from '#contract/ssh/bastion.ts';
import { AppError } from '#core/errors/app-error.ts';
import { errorField } from '#core/errors/error-fields.ts';
import { platform } from '#platform/platform.ts';
import { tellOfInstance } from './instance-assets.ts';
import { getZorvaneProfileLabel, type ZorvaneProfile } from './zorvane-profile.ts';

interface RequestParts<Request> {
  /** With its question mark. */
  query?: string;
  /**
   * Requests without an entry in `BastionBodies` can't be given a body at all.
   */
  body?: Request extends keyof BastionBodies ? BastionBodies[Request] : never;
}

/** Null for an empty answer. The instance is another program: nothing says that an answer is what its type tells. */
export async function requestZorvaneJSON<Request extends keyof BastionAnswers>(
  profile: ZorvaneProfile,
  request: Request,
  { query = '', body }: RequestParts<Request> = {},
): Promise<BastionAnswers[Request] | null> {
  const module = platform().modules.find('VelmoraSSH');
  if (!module?.zorvaneRequest) throw new AppError('errors:zorvane.nativeRequestMissing');
  // "GET /api/account/info" splits into the method "GET" and the path "/api/account/info"; the
  // query is appended to the path.
  const [method, path] = request.split(' ') as ['GET' | 'POST', string];
  const answer = await module
    .zorvaneRequest(accessOf(profile), method, path + query, body ? JSON.stringify(body) : '')
    .catch((error) => {
      // The status is compared as text. Other failures pass through unchanged and say nothing
      // about the sign-in.
      if (errorField(error, 'status') !== '401') throw error;
      tellOfInstance(profile.id, { wantsSignIn: true });
      throw new AppError('errors:zorvane.refused', { name: getZorvaneProfileLabel(profile) });
    });
  // Comes before parsing: even an answer that is empty or no JSON shows that the token was not
  // refused.
  tellOfInstance(profile.id, { wantsSignIn: false });
  if (!answer.trim()) return null;
  try {
    return JSON.parse(answer);
  } catch {
    // The parser's own words would help nobody.
    throw new AppError('errors:requestJsonInvalid');
  }
}

/** Rejects when nothing answers at the instance's address, whatever its answer says. */
export async function reachZorvane(profile: ZorvaneProfile): Promise<void> {
  try {
    await platform()
      .modules.find('VelmoraSSH')
      ?.zorvaneRequest?.(accessOf(profile), 'GET', '/api/account/info', '');
  } catch (error) {
    // An error with a status means that something did answer. A 401 is therefore fine here, as
    // before the first sign-in there is no token yet; a refused connection has no status and
    // rejects.
    if (!errorField(error, 'status')) throw error;
  }
}

/**
 * Lists the fields one by one, so that the profile's id, names and key details stay out of what
 * the module gets.
 */
const accessOf = (profile: ZorvaneProfile): BastionAccess => ({
  baseUrl: profile.baseUrl,
  token: profile.apiToken,
  basicAuthEnabled: profile.basicAuthEnabled,
  basicAuthUsername: profile.basicAuthUsername,
  basicAuthPassword: profile.basicAuthPassword,
  insecureSkipVerify: profile.insecureSkipVerify,
  mtlsEnabled: profile.mtlsEnabled,
  mtlsP12Data: profile.mtlsP12Data,
  mtlsP12Password: profile.mtlsP12Password,
  upstreamProxyEnabled: profile.upstreamProxyEnabled,
  upstreamProxyType: profile.upstreamProxyType,
  upstreamProxyAddress: profile.upstreamProxyAddress,
  upstreamProxyPort: profile.upstreamProxyPort,
  upstreamProxyUsername: profile.upstreamProxyUsername,
  upstreamProxyPassword: profile.upstreamProxyPassword,
  customHeaders: profile.customHeaders,
});
