import { AppError } from '#core/errors/app-error.ts';
import { readTrimmedText } from '#core/record-reader.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import { requireZorvaneProfile } from './stored-zorvane-settings.ts';
import {
  authorizeInBrowser,
  newAuthorization,
  type ZorvaneAuthorizationRequest,
} from './zorvane-authorizations.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

/** Milliseconds. Terminals of one server that lose their line together come back together, and share one page. */
const timeToJoin = 10_000;

/** By instance and asset, the approval that its user was asked for last. */
const asked = new Map<string, { at: number; approved: Promise<void>; signal: AbortSignal | undefined }>();

/**
 * Has the user approve the access where the instance wants that; `onAsked`: he has to. Rejects when he doesn't, or when the
 * signal fires. A page that he has left open holds up no other one.
 */
export async function authorizeZorvaneAsset(
  profileId: string,
  assetId: string,
  protocol: 'ssh',
  asking: { signal?: AbortSignal | undefined; onAsked?: (() => void) | undefined } = {},
): Promise<void> {
  const profile = await requireZorvaneProfile(profileId);
  const status = await requestZorvaneJSON(profile, 'GET /api/portal/access-authorizations/status');
  if (!status?.required || status.authorized) return;
  const { signal, onAsked } = asking;
  onAsked?.();
  const access = `${profile.id} ${assetId}`;
  const last = asked.get(access);
  if (last && performance.now() - last.at < timeToJoin)
    return last.approved.catch((error) => {
      if (!last.signal?.aborted) throw error;
      return authorizeZorvaneAsset(profileId, assetId, protocol, asking);
    });
  const approved = approve(profile, assetId, protocol, newAuthorization(), signal);
  asked.set(access, { at: performance.now(), approved, signal });
  const forget = () => asked.get(access)?.approved === approved && asked.delete(access);
  approved.then(forget, forget);
  return approved;
}

async function approve(
  profile: ZorvaneProfile,
  assetId: string,
  protocol: 'ssh',
  request: ZorvaneAuthorizationRequest,
  signal?: AbortSignal,
): Promise<void> {
  const { state, redirectURI: callback } = request;
  const answer = await requestZorvaneJSON(profile, 'POST /api/portal/access-authorizations', {
    body: { assetId, protocol, callback, state },
  });
  const page = approvalPage(readTrimmedText(answer?.authorizeUrl), profile.baseUrl);
  const returned = await authorizeInBrowser(page, request, signal);
  if (returned.get('status') !== 'success') throw new AppError('errors:zorvane.assetAuthIncomplete');
}

/** The user is about to log in there: it must be the instance itself. */
function approvalPage(address: string, baseUrl: string): string {
  if (!address) throw new AppError('errors:zorvane.assetAuthUrlMissing');
  const instance = URL.parse(baseUrl);
  const page = URL.parse(address, baseUrl);
  if (!page || page.protocol !== instance?.protocol || page.host !== instance.host) {
    throw new AppError('errors:zorvane.assetAuthUrlInvalid');
  }
  return page.href;
}
