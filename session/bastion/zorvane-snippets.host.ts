import type { BastionSnippet } from '#contract/ssh/bastion.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { readText, readTrimmedText, recordReader } from '#core/record-reader.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import { requireZorvaneProfile } from './stored-zorvane-settings.ts';

/** The commands that the instance offers its users. */
export async function loadZorvaneSnippets(profileId: string): Promise<BastionSnippet[]> {
  const profile = await requireZorvaneProfile(profileId);
  const answer = (await requestZorvaneJSON(profile, 'GET /api/portal/snippets')) ?? [];
  if (!Array.isArray(answer)) throw new AppError('errors:zorvane.invalidSnippets');
  return answer.map(readSnippet).filter(({ id }) => id);
}

const readSnippet = recordReader<BastionSnippet>({
  id: readTrimmedText,
  name: (value) => readTrimmedText(value) || i18n.t('errors:zorvane.unnamedSnippet'),
  content: readText,
  visibility: readText,
  createdBy: readText,
  createdAt: (value) => (typeof value === 'number' ? value : 0),
});
