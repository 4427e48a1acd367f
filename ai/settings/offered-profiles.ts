import type { AISettings } from './ai-settings.ts';
import { type BuiltinProfile, isOfficialBuiltinProfile } from './builtin-profile.ts';
import { officialAIServiceURL } from './provider-presets.ts';

/** The official one is always stored, but only some builds know its service. */
export const offeredProfiles = ({ builtin }: AISettings): BuiltinProfile[] =>
  builtin.profiles.filter((profile) => officialAIServiceURL() || !isOfficialBuiltinProfile(profile));
