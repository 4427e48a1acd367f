/*
 * Edits one provider of models, either a new one or one found by its id in the stored settings.
 * Both ways end in the same form, which works on a draft: fields, choices and the sheet of models
 * change that draft alone. Saving is the one step that writes, by putting the draft into the
 * settings and storing them together with what had been opened. The draft also decides which
 * fields are on show, so a change of provider or type reshapes the form at once.
 */
import { useState } from 'react';
import type { AISettings } from '#ai/settings/ai-settings.ts';
import { readAISettings, saveAISettings } from '#ai/settings/ai-settings-store.host.ts';

import {
  AI_CONTEXT_WINDOW_MAX,
  AI_DEFAULT_CONTEXT_WINDOW,
  AI_MAX_OUTPUT_TOKENS,
  type BuiltinProfile,
  isOfficialBuiltinProfile,
} from '#ai/settings/builtin-profile.ts';
import { ChoiceSetting } from '#ai/settings/choice-setting.tsx';
import { builtinProviderPresets, getBuiltinPreset } from '#ai/settings/provider-presets.ts';
import { SettingsSection } from '#ai/settings/settings-section.tsx';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { FormRows, HostFormCard } from '#ui/form/host-form-card.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { ModelsSheet } from './models-sheet.tsx';
import {
  anthropicAddress,
  needsAPIKey,
  newProfile,
  openAIAddress,
  withAPIType,
  withProfile,
  withReplaced,
} from './profile-draft.ts';
import { RequestParametersField } from './request-parameters-field.tsx';

/** A provider of models, new or stored. */
export function AIProfileScreen() {
  const { t } = useTranslation('ai');
  const { mode, profileId } = useParameters<'/ai-profile'>();
  // Made in a state initialiser, so that the profile and its random id last as long as the screen.
  // Made anew on each render, the form would be handed another profile every time. It stands
  // before the early return because hooks must run in the same order on every render.
  const [added] = useState(() => newProfile('openai', crypto.randomUUID()));
  if (mode === 'add') return <ProfileForm stored={added} settings={null} />;
  // The key ties the page to one profile: with another id React mounts it anew, and no draft of
  // the former profile is carried over.
  return (
    <StoredRecordPage
      key={profileId}
      title={t('profile.editTitle')}
      loadingLabel={t('profile.loading')}
      failureTitle={t('settings.alerts.readFailed')}
      missing={{ title: t('profile.missingTitle'), description: t('profile.missingDescription') }}
      read={async () => {
        const settings = await readAISettings(profileId);
        const stored = settings.builtin.profiles.find(({ id }) => id === profileId);
        // The settings go along with the profile, since saving puts the draft back into the very
        // settings it was read from. Null means that no stored profile has this id.
        return stored ? { settings, stored } : null;
      }}
    >
      {(opened) => <ProfileForm {...opened} />}
    </StoredRecordPage>
  );
}

/**
 * `as const` keeps the values as literals instead of plain strings, so that they can be checked
 * against the types a profile may have.
 */
const apiTypes = [
  { value: 'openai', label: 'OpenAI' },
  { value: 'openai_responses', label: 'Responses' },
  { value: 'anthropic', label: 'Anthropic' },
] as const;

interface ProfileFormProps {
  /**
   * What the form starts from: for a new provider the profile just made, else the one found in
   * `settings`.
   */
  stored: BuiltinProfile;
  /** That hold it. Null: it is a new one. */
  settings: AISettings | null;
}

/**
 * Serves both modes, and `settings` alone tells them apart. It is null for a new provider, which
 * changes the title, the question before a switch and the way of saving.
 */
function ProfileForm({ stored, settings }: ProfileFormProps) {
  const isNew = settings === null;
  const { t } = useTranslation('ai');
  const form = useForm(stored, { failureTitle: t('profile.saveFailed') });
  // `change` takes only the fields that differ, while `setProfile` needs a whole profile.
  // Switching the provider or the type therefore goes through the latter.
  const { draft: profile, setDraft: setProfile, change, field } = form;
  const [isChoosingModel, setIsChoosingModel] = useState(false);
  // Read from the draft, not from `stored`. An official profile shows its provider as fixed text,
  // locks the address and has no field for a key.
  const isOfficial = isOfficialBuiltinProfile(profile);
  // Anthropic profiles get a field for the output tokens, the others one for request parameters.
  // The example address differs too.
  const isAnthropic = profile.apiType === 'anthropic';

  // Replaces the whole draft by a new profile of the chosen provider, which loses what was
  // entered. Hence the question, unless there is nothing to lose.
  const switchPreset = async (presetId: string) => {
    // Choosing the current provider again must neither ask nor reset the fields.
    if (presetId === profile.presetId) return;
    // Compared by identity, not by content: only the very object the form opened with counts as
    // untouched. A stored profile always asks, even before its first edit.
    const isUntouched = isNew && profile === form.opened;
    const mayReplace =
      isUntouched ||
      (await confirmAction({
        title: t('profile.switchTitle'),
        message: t('profile.switchDescription'),
        confirmLabel: t('profile.switch'),
      }));
    // The id is kept, so this remains the same profile with another provider. No other field of
    // the draft is passed on.
    if (mayReplace) setProfile(newProfile(presetId, profile.id));
  };

  // The official provider is left out of the choices, so nobody can switch to it here. A profile
  // that already has it shows its name in a field that can't be edited.
  return (
    <FormPage
      title={t(isNew ? 'profile.addTitle' : 'profile.editTitle')}
      form={form}
      canSave
      onSave={() =>
        void form.save(async (asOpened) => {
          // For a new provider the settings are read only now, so that it joins them as they are
          // at saving, not as they were when the screen opened. A stored one uses those it was
          // opened with.
          const now = settings ?? (await readAISettings());
          // The state to compare with must match the form: the settings with `form.opened` put in.
          // A new provider was in no settings yet, so those just read serve as they are.
          const opened = settings ? withReplaced(settings, form.opened) : now;
          // `isNew` has to be passed on, since the draft itself doesn't tell whether it is stored
          // yet.
          await saveAISettings(withProfile(now, profile, isNew), asOpened(opened));
        }, navigation.back)
      }
      onBack={navigation.back}
    >
      <SettingsSection title={t('profile.provider')}>
        <HostFormCard>
          {isOfficial ? (
            <InlineField
              label={t('profile.provider')}
              value={getBuiltinPreset(profile.presetId).name}
              editable={false}
              onChangeText={() => {}}
            />
          ) : (
            <ChoiceSetting
              label={t('profile.provider')}
              value={profile.presetId}
              options={builtinProviderPresets()
                .filter(({ id }) => id !== 'official')
                .map(({ id, name }) => ({ value: id, label: name }))}
              onChange={(presetId) => void switchPreset(presetId)}
            />
          )}
        </HostFormCard>
      </SettingsSection>
      <SettingsSection title={t('profile.basic')}>
        <FormRows>
          <InlineField label={t('profile.profileName')} required placeholder="OpenAI" {...field('name')} />
          <InlineField
            label={t('profile.apiUrl')}
            required
            inputMode="url"
            selectsOnFocus
            editable={!isOfficial}
            placeholder={isAnthropic ? anthropicAddress : openAIAddress()}
            {...field('baseUrl')}
          />
          {!isOfficial && (
            <InlineField
              label="API Key"
              required={needsAPIKey(profile)}
              secureTextEntry
              placeholder={needsAPIKey(profile) ? 'sk-...' : t('profile.optional')}
              {...field('apiKey')}
            />
          )}
          <SegmentedSettingRow
            label={t('profile.apiType')}
            value={profile.apiType}
            options={apiTypes}
            onChange={(apiType) => setProfile(withAPIType(profile, apiType))}
          />
          <SelectionFieldRow
            label={t('profile.model')}
            required
            value={profile.model || t('profile.notSelected')}
            onPress={() => setIsChoosingModel(true)}
          />
        </FormRows>
      </SettingsSection>
      {!isAnthropic && (
        <SettingsSection title={t('profile.requestParameters')}>
          <HostFormCard>
            <RequestParametersField
              value={profile.customRequestBody}
              onChange={(customRequestBody) => change({ customRequestBody })}
            />
          </HostFormCard>
        </SettingsSection>
      )}
      <SettingsSection title={t('profile.advanced')}>
        <FormRows>
          <InlineNumberField
            label={t('profile.contextWindow')}
            hint={t('profile.contextWindowHint')}
            integer
            min={0}
            max={AI_CONTEXT_WINDOW_MAX}
            placeholder={String(AI_DEFAULT_CONTEXT_WINDOW)}
            value={profile.contextWindow}
            onValueChange={(contextWindow) => change({ contextWindow })}
          />
          {isAnthropic && (
            <InlineNumberField
              label={t('profile.maxOutputTokens')}
              integer
              min={1}
              max={AI_MAX_OUTPUT_TOKENS}
              placeholder="4096"
              value={profile.maxOutputTokens}
              onValueChange={(maxOutputTokens) => change({ maxOutputTokens })}
            />
          )}
          <InlineNumberField
            label={t('profile.maxRetries')}
            integer
            min={0}
            max={10}
            placeholder="3"
            value={profile.maxRetries}
            onValueChange={(maxRetries) => change({ maxRetries })}
          />
          <InlineField label="User-Agent" placeholder={t('profile.clientDefault')} {...field('userAgent')} />
          <InlineField
            label={t('profile.httpProxy')}
            inputMode="url"
            placeholder="http://127.0.0.1:7890"
            {...field('httpProxy')}
          />
        </FormRows>
      </SettingsSection>
      <ModelsSheet
        visible={isChoosingModel}
        profile={profile}
        onSave={change}
        onClose={() => setIsChoosingModel(false)}
      />
    </FormPage>
  );
}
