/*
 * Fetches the model ids that a provider offers, for a profile that may still be in the middle of
 * editing. The profile first gets its real key back and is normalized, then it is checked, and
 * only then does a request go out. The answer is reduced to a bounded list of distinct ids.
 * Failures become errors that can be shown to the user, with the provider's own words kept apart
 * from the message.
 */
import { createFailure, toldByServer } from '#contract/failure.ts';
import { asPlainRecord } from '#contract/plain-record.ts';
import type { HTTPAnswer } from '#contract/platform/web.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { readList, readText, readTrimmedText } from '#core/record-reader.ts';
import { platform } from '#platform/platform.ts';
import {
  AI_DEFAULT_USER_AGENT,
  type BuiltinProfile,
  isOfficialBuiltinProfile,
  normalizeBuiltinProfile,
} from './builtin-profile.ts';
import { withRealKey } from './key-marks.ts';
import { getBuiltinPreset } from './provider-presets.ts';

const timeoutMs = 30_000;
/** Some list hundreds of models, each with a page about it. */
const largestAnswer = 8 * 1024 * 1024;
/** The profile keeps them all, and shows them: thousands would bring the page to a stand. */
const mostModels = 1000;
const longestName = 200;

/** Asks the provider what it offers. The ids come in its own order. */
export async function listAIModels(edited: BuiltinProfile, signal?: AbortSignal): Promise<string[]> {
  // The mark has to be exchanged before the request is built, since a provider knows only the real
  // key. Normalizing then empties the key of an official profile, whose token is fetched in
  // headersOf.
  const profile = normalizeBuiltinProfile(withRealKey(edited));
  const preset = getBuiltinPreset(profile.presetId);
  if (profile.httpProxy) throw new AppError('errors:ai.proxyUnsupported');
  if (!profile.baseUrl) throw new AppError('errors:ai.validationUrl');
  const needsKey = !isOfficialBuiltinProfile(profile) && preset.apiKeyRequired;
  if (needsKey && !profile.apiKey.trim()) throw new AppError('errors:ai.validationApiKey');

  const url = endpoint(profile.baseUrl, profile.apiType === 'anthropic' ? '/v1/models' : preset.modelsPath);
  const answer = await platform()
    .http.request(
      { method: 'GET', url, headers: await headersOf(profile), timeoutMs, redirect: 'manual', largestAnswer },
      signal,
    )
    .catch((cause) => {
      throw cause?.code === 'ETIMEDOUT' ? new AppError('errors:ai.timeout', {}, { cause }) : cause;
    });
  // Redirects aren't followed, so a 302 ends here too and the key goes to no other address.
  if (answer.status < 200 || answer.status > 299) throw responseError(answer);
  const ids = readList(asPlainRecord(parseAnswer(answer.body)).data).map((entry) =>
    readTrimmedText(asPlainRecord(entry).id),
  );
  // Duplicates go before the cut, so they don't use up places among the first 1000.
  const models = [...new Set(ids.filter((id) => id && id.length <= longestName))].slice(0, mostModels);
  if (models.length === 0) throw new AppError('errors:ai.noModels');
  return models;
}

function parseAnswer(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    // A web page that answers with status 200 ends here, as its HTML is no JSON.
    throw new AppError('errors:ai.notAnAPI');
  }
}

function endpoint(baseUrl: string, path: string): string {
  if (!/^https?:\/\//i.test(baseUrl)) throw new AppError('errors:ai.validationUrl');
  return `${baseUrl.replace(/\/+$/, '')}${path}`;
}

async function headersOf(profile: BuiltinProfile): Promise<Record<string, string>> {
  const key = isOfficialBuiltinProfile(profile) ? await getOfficialAccessToken() : profile.apiKey.trim();
  const login =
    profile.apiType === 'anthropic'
      ? { 'X-Api-Key': key, 'Anthropic-Version': '2023-06-01' }
      : { Authorization: `Bearer ${key}` };
  // Without a key the spread adds nothing, so a provider that needs none gets no empty login
  // header.
  return {
    Accept: 'application/json',
    'Content-Type': 'application/json',
    'User-Agent': profile.userAgent || AI_DEFAULT_USER_AGENT,
    ...(key && login),
  };
}

/** Some providers say which key they refuse. */
function responseError({ status, body }: HTTPAnswer): Error {
  const theirWords = messageOf(body.slice(0, 800).trim(), status);
  // The message stays fixed because it may be logged, while the provider's words can repeat the
  // key and travel in a field of their own.
  return Object.assign(createFailure('The provider lists no models.', { code: toldByServer, theirWords }), {
    status,
  });
}

function messageOf(text: string, status: number): string {
  if (!text) return `HTTP ${status}`;
  let answer: Record<string, unknown>;
  try {
    answer = asPlainRecord(JSON.parse(text));
  } catch {
    // Words that aren't JSON are shown as they came.
    return text;
  }
  return (
    readText(answer.error) ||
    readText(asPlainRecord(answer.error).message) ||
    readText(answer.message) ||
    i18n.t('errors:apiStatus', { status })
  );
}
