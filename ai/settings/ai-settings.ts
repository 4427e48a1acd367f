import { asPlainRecord } from '#contract/plain-record.ts';
import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import { i18n } from '#core/localization/i18n.ts';
import { oneOf, readText, readTrimmedText, wholeNumberIn } from '#core/record-reader.ts';
import {
  type BuiltinProfile,
  hasOwnContent,
  isOfficialBuiltinProfile,
  normalizeBuiltinProfile,
} from './builtin-profile.ts';
import { AI_OFFICIAL_BUILTIN_PROFILE_ID, getBuiltinPreset } from './provider-presets.ts';

export interface BuiltinAgentSettings {
  /** Always one of the profiles. */
  activeProfileId: string;
  /** The official one is always there. */
  profiles: BuiltinProfile[];
}

/** The assistant's part of the shared settings. */
export interface AISettings {
  /** Never without the disclaimer. */
  enabled: boolean;
  disclaimerAccepted: boolean;
  builtin: BuiltinAgentSettings;
  /** Rounds of model and tools in one turn. */
  maxIterations: number;
  confirmMode: ApprovalPolicy;
  /** How much of its work the chat shows. */
  displayLevel: 'compact' | 'standard' | 'detailed';
  /** Empty: the profile of the conversation. */
  approvalReviewProfileId: string;
  /** Empty: the model of that profile. */
  approvalReviewModel: string;
  approvalReviewTimeoutSecs: number;
  /** Sent along with a prompt in a terminal. */
  recentOutputLines: number;
  commandTimeoutSecs: number;
  /** For other clients; here commands always run in the background. */
  commandExecution: 'background' | 'terminal_shell';
  /** For other clients. */
  includeCommandSnippets: boolean;
  includeWebFetch: true;
  includeHostRemark: boolean;
  customSystemPrompt: string;
}

/** UTF-16 units. */
export const AI_CUSTOM_SYSTEM_PROMPT_MAX = 8000;

/** The smallest and the largest value that a setting takes. */
export const aiSettingLimits = {
  approvalReviewTimeoutSecs: { min: 10, max: 300 },
  recentOutputLines: { min: 0, max: 500 },
  commandTimeoutSecs: { min: 5, max: 300 },
} as const;

const approvalReviewTimeoutSecs = wholeNumberIn(aiSettingLimits.approvalReviewTimeoutSecs, 60);
const recentOutputLines = wholeNumberIn(aiSettingLimits.recentOutputLines, 50);
const commandTimeoutSecs = wholeNumberIn(aiSettingLimits.commandTimeoutSecs, 30);

const readConfirmMode = oneOf<ApprovalPolicy>(['balanced', 'always', 'auto_review', 'auto']);
const readDisplayLevel = oneOf(['standard', 'compact', 'detailed']);

/** Whatever was stored or received, well formed. Fields that are not named here travel along. */
export function normalizeAISettings(raw: unknown): AISettings {
  const { provider: _olderField, ...stored } = asPlainRecord(raw);
  const builtin = normalizeBuiltinAgentSettings(stored.builtin);
  const disclaimerAccepted = stored.disclaimerAccepted === true;
  const reviewProfileId = readTrimmedText(stored.approvalReviewProfileId);
  const { maxIterations } = stored;
  return {
    ...stored,
    enabled: stored.enabled === true && disclaimerAccepted,
    disclaimerAccepted,
    builtin,
    maxIterations:
      Number.isSafeInteger(maxIterations) && (maxIterations as number) > 0 ? (maxIterations as number) : 100,
    confirmMode: readConfirmMode(stored.confirmMode),
    displayLevel: readDisplayLevel(stored.displayLevel),
    approvalReviewProfileId: builtin.profiles.some(({ id }) => id === reviewProfileId) ? reviewProfileId : '',
    approvalReviewModel: readTrimmedText(stored.approvalReviewModel),
    approvalReviewTimeoutSecs: approvalReviewTimeoutSecs(stored.approvalReviewTimeoutSecs),
    recentOutputLines: recentOutputLines(stored.recentOutputLines),
    commandTimeoutSecs: commandTimeoutSecs(stored.commandTimeoutSecs),
    commandExecution: stored.commandExecution === 'terminal_shell' ? 'terminal_shell' : 'background',
    includeCommandSnippets: stored.includeCommandSnippets === true,
    includeWebFetch: true,
    includeHostRemark: stored.includeHostRemark === true,
    customSystemPrompt: readTrimmedText(stored.customSystemPrompt).slice(0, AI_CUSTOM_SYSTEM_PROMPT_MAX),
  };
}

function normalizeBuiltinAgentSettings(raw: unknown): BuiltinAgentSettings {
  const stored = asPlainRecord(raw);
  const listed = Array.isArray(stored.profiles) ? stored.profiles : [];
  const all = listed.length > 0 ? listed.map(normalizeBuiltinProfile) : [singleProfile(stored)];
  const own = all.filter(({ id }, index) => all.findIndex((other) => other.id === id) === index);
  const hasOfficial = own.some(({ id }) => id === AI_OFFICIAL_BUILTIN_PROFILE_ID);
  const profiles = hasOfficial ? own : [normalizeBuiltinProfile({}), ...own];
  const wanted = readTrimmedText(stored.activeProfileId);
  // Without a choice it is the user's own first one, also when the official one was put before it.
  const active = profiles.find(({ id }) => id === wanted) ?? own[0];
  const others = Object.fromEntries(
    Object.entries(stored).filter(([name]) => !singleProfileFields.includes(name)),
  );
  return { ...others, activeProfileId: active?.id ?? AI_OFFICIAL_BUILTIN_PROFILE_ID, profiles };
}

export function getActiveBuiltinProfile({ builtin }: Pick<AISettings, 'builtin'>): BuiltinProfile {
  const { profiles, activeProfileId } = builtin;
  return (profiles.find(({ id }) => id === activeProfileId) ?? profiles[0]) as BuiltinProfile;
}

/** What keeps the assistant from running, in the user's words. Null: nothing. */
export function getAIConfigurationIssue(settings: AISettings): string | null {
  if (!settings.enabled || !settings.disclaimerAccepted) return i18n.t('errors:ai.configNotEnabled');
  const profile = getActiveBuiltinProfile(settings);
  if (!profile.baseUrl.trim()) return i18n.t('errors:ai.configUrl');
  if (!profile.model.trim()) return i18n.t('errors:ai.configModel');
  const needsKey = !isOfficialBuiltinProfile(profile) && getBuiltinPreset(profile.presetId).apiKeyRequired;
  return needsKey && !profile.apiKey.trim() ? i18n.t('errors:ai.configKey') : null;
}

/** The oldest form of the settings was one profile. */
function singleProfile(stored: Record<string, unknown>): BuiltinProfile {
  const hasContent = hasOwnContent(stored);
  return normalizeBuiltinProfile({
    ...Object.fromEntries(singleProfileFields.map((field) => [field, stored[field]])),
    id:
      readTrimmedText(stored.activeProfileId) || (hasContent ? 'profile-1' : AI_OFFICIAL_BUILTIN_PROFILE_ID),
    presetId: readText(stored.presetId) || (hasContent ? '' : 'official'),
  });
}

const singleProfileFields = [
  'id',
  'name',
  'presetId',
  'apiType',
  'baseUrl',
  'apiKey',
  'model',
  'models',
  'reasoningProtocol',
  'thinkingMode',
  'reasoningEffort',
  'thinkingBudget',
  'customRequestBody',
  'contextWindow',
  'maxOutputTokens',
  'maxRetries',
  'userAgent',
  'httpProxy',
];
