import { AppError } from '#core/errors/app-error.ts';
import { readTrimmedText } from '#core/record-reader.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import { requireZorvaneProfile } from './stored-zorvane-settings.ts';
import {
  authorizeInBrowser,
  runZorvaneAuthorization,
  type ZorvaneAuthorizationRequest,
} from './zorvane-authorizations.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

/** Has the user approve the access where the instance wants that. Rejects when they don't, or when the signal fires. */
export async function authorizeZorvaneAsset(
  profileId: string,
  assetId: string,
  protocol: 'ssh',
  signal?: AbortSignal,
): Promise<void> {
  const profile = await requireZorvaneProfile(profileId);
  const status = await requestZorvaneJSON(profile, 'GET /api/portal/access-authorizations/status');
  if (!status?.required || status.authorized) return;
  await runZorvaneAuthorization((request) => {
    // Given up while another approval was open.
    if (signal?.aborted) throw new AppError('errors:zorvane.authCancelled');
    return approve(profile, assetId, protocol, request, signal);
  });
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
