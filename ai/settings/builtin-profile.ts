/*
 * Turns whatever was stored or received for an AI provider into a complete profile, and builds new
 * profiles from presets through the same path. Normalizing settles the id first, because the id
 * decides the preset, and the preset then supplies the name, address and models that are missing.
 * The official profile stands apart: its address comes from the preset and its key is kept empty.
 * Older reasoning fields are converted into a request body and dropped from the result.
 */
import { asPlainRecord } from '#contract/plain-record.ts';
import type { AgentProfile } from '#contract/ssh/agent.ts';
import { readText, readTrimmedText, wholeNumberIn } from '#core/record-reader.ts';
import { requestBodyFromOlderFields } from './older-reasoning-fields.ts';
import {
  AI_OFFICIAL_BUILTIN_MODELS,
  AI_OFFICIAL_BUILTIN_PROFILE_ID,
  getBuiltinPreset,
} from './provider-presets.ts';

/** A provider of the user's. Fields that are not named here travel along. */
export type BuiltinProfile = AgentProfile;

/** Tokens. */
export const AI_CONTEXT_WINDOW_MAX = 2_000_000;
export const AI_DEFAULT_CONTEXT_WINDOW = 1_000_000;
/**
 * Also the cap for a thinking budget taken over from the older reasoning fields.
 */
export const AI_MAX_OUTPUT_TOKENS = 131_072;
export const AI_DEFAULT_USER_AGENT = 'Velmora';

const contextWindow = wholeNumberIn({ min: 0, max: AI_CONTEXT_WINDOW_MAX }, AI_DEFAULT_CONTEXT_WINDOW);
const maxOutputTokens = wholeNumberIn({ min: 1, max: AI_MAX_OUTPUT_TOKENS }, 4096);
const maxRetries = wholeNumberIn({ min: 0, max: 10 }, 3);

/** Whatever was stored or received, well formed. The position in its list gives a profile without an id one. */
export function normalizeBuiltinProfile(raw: unknown, position = 0): BuiltinProfile {
  const stored = asPlainRecord(raw);
  const storedModels = Array.isArray(stored.models) ? stored.models.map(readTrimmedText).filter(Boolean) : [];
  const model = readTrimmedText(stored.model);
  const hasContent = hasOwnContent(stored) || storedModels.length > 0;
  // An empty first entry becomes the official profile. With content it gets profile-1, and an
  // entry at position 2 gets profile-3 either way.
  const madeUpId = position > 0 || hasContent ? `profile-${position + 1}` : AI_OFFICIAL_BUILTIN_PROFILE_ID;
  const id = readTrimmedText(stored.id) || madeUpId;
  // The official id wins over a stored presetId, so that profile can't be moved to another preset.
  const preset = getBuiltinPreset(id === AI_OFFICIAL_BUILTIN_PROFILE_ID ? id : readText(stored.presetId));
  const isOfficial = preset.id === 'official';
  // The official list is copied, so that changing a profile's models leaves the shared constant
  // alone.
  const models =
    isOfficial && !model && storedModels.length === 0
      ? [...AI_OFFICIAL_BUILTIN_MODELS]
      : uniqueModels(storedModels, model, preset.model);
  const chosenModel = model || models[0] || preset.model;
  const body = asPlainRecord(stored.customRequestBody);
  // Taken out so that the spread below doesn't carry them on. The conversion still reads them from
  // stored, and only when there is no custom body yet.
  const {
    reasoningProtocol: _protocol,
    thinkingMode: _mode,
    reasoningEffort: _effort,
    thinkingBudget: _budget,
    ...others
  } = stored;
  return {
    ...others,
    id,
    name: readTrimmedText(stored.name) || preset.name,
    presetId: preset.id,
    apiType:
      stored.apiType === 'openai' || stored.apiType === 'anthropic' ? stored.apiType : 'openai_responses',
    baseUrl: isOfficial ? preset.baseUrl : readTrimmedText(stored.baseUrl) || preset.baseUrl,
    // Requests of the official service carry the account's token instead.
    apiKey: isOfficial ? '' : readText(stored.apiKey),
    model: chosenModel,
    models,
    customRequestBody:
      Object.keys(body).length > 0
        ? body
        : requestBodyFromOlderFields(stored, chosenModel, AI_MAX_OUTPUT_TOKENS),
    contextWindow: contextWindow(stored.contextWindow),
    maxOutputTokens: maxOutputTokens(stored.maxOutputTokens || undefined),
    maxRetries: maxRetries(stored.maxRetries),
    userAgent: readTrimmedText(stored.userAgent),
    httpProxy: readTrimmedText(stored.httpProxy),
  };
}

export function createBuiltinProfile(presetId: string, id: string): BuiltinProfile {
  const { name, baseUrl, model, models } = getBuiltinPreset(presetId);
  return normalizeBuiltinProfile({ id, name, presetId, baseUrl, model, models });
}

export const isOfficialBuiltinProfile = (profile?: Pick<BuiltinProfile, 'id' | 'presetId'> | null): boolean =>
  profile?.id.trim() === AI_OFFICIAL_BUILTIN_PROFILE_ID || profile?.presetId === 'official';

/** Whether anything was entered that tells a provider. */
export const hasOwnContent = (profile: Record<string, unknown>): boolean =>
  ['name', 'presetId', 'baseUrl', 'apiKey', 'model'].some((field) => readTrimmedText(profile[field]));

/** The chosen model is always among them. */
function uniqueModels(listed: string[], model: string, presetModel: string): string[] {
  // The same order as for the chosen model in normalizeBuiltinProfile, so both settle on one name:
  // the model itself, the first listed, the preset's.
  const chosen = model || listed[0] || presetModel || AI_OFFICIAL_BUILTIN_MODELS[0];
  // With a and b listed and c chosen the result is c, a, b. If b is chosen, the order stays a, b.
  // The set keeps the first of any duplicates.
  return [...new Set(listed.includes(chosen) ? listed : [chosen, ...listed])];
}
