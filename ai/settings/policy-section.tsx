/*
 * Lets the user set how much the assistant shows, how long it may work and when it has to ask
 * before running a command. Nothing is kept here: each control shows a value from settings and
 * hands change a function that returns only the fields to replace. With the confirmation mode
 * auto_review, further rows appear for the profile, model and time limit of the review.
 */
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { FormRows, HostFormCard, HostFormCardDivider } from '#ui/form/host-form-card.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { type AISettings, aiSettingLimits, getActiveBuiltinProfile } from './ai-settings.ts';
import { ChoiceSetting } from './choice-setting.tsx';
import { offeredProfiles } from './offered-profiles.ts';
import { SettingsSection } from './settings-section.tsx';
import type { ChangeAISettings } from './use-ai-settings.ts';

interface PolicySectionProps {
  settings: AISettings;
  /**
   * Takes a function that returns the fields to change, not a finished settings object.
   */
  change: ChangeAISettings;
}

/**
 * In the order of the sheet. Each value is also part of two translation keys, so a new level needs
 * a text under displayLevels and one under displayHints.
 */
const levels = ['compact', 'standard', 'detailed'] as const;
/**
 * The value is what gets stored and what finds the hint, the name only finds the label. They
 * differ for auto_review, whose label is under autoReview. Only auto is marked as a warning.
 */
const modes = [
  { value: 'always', name: 'always' },
  { value: 'balanced', name: 'balanced' },
  { value: 'auto_review', name: 'autoReview' },
  { value: 'auto', name: 'auto' },
] as const;

/** How the assistant works, and what it may do unasked. */
export function PolicySection({ settings, change }: PolicySectionProps) {
  const { t } = useTranslation('ai');
  // The review rows depend on the stored mode. Choosing another mode hides them but leaves their
  // values as they are.
  const { confirmMode } = settings;
  return (
    <SettingsSection title={t('settings.policy')}>
      <HostFormCard>
        <ChoiceSetting
          label={t('settings.displayLevel')}
          value={settings.displayLevel}
          options={levels.map((value) => ({
            value,
            label: t(`settings.displayLevels.${value}`),
            detail: t(`settings.displayHints.${value}`),
          }))}
          onChange={(displayLevel) => change(() => ({ displayLevel }))}
        />
      </HostFormCard>
      <FormRows>
        <InlineNumberField
          label={t('settings.maxIterations')}
          hint={t('settings.maxIterationsHint')}
          integer
          min={1}
          max={Number.MAX_SAFE_INTEGER}
          placeholder="100"
          value={settings.maxIterations}
          onValueChange={(maxIterations) => change(() => ({ maxIterations }))}
        />
        <ChoiceSetting
          label={t('settings.commandConfirmation')}
          value={confirmMode}
          options={modes.map(({ value, name }) => ({
            value,
            label: t(`settings.modes.${name}`),
            detail: t(`settings.modeHints.${value}`),
            isWarning: value === 'auto',
          }))}
          onChange={(mode) => change(() => ({ confirmMode: mode }))}
        />
        {confirmMode === 'auto_review' && <ReviewSettings settings={settings} change={change} />}
        <InlineNumberField
          label={t('settings.commandTimeout')}
          integer
          {...aiSettingLimits.commandTimeoutSecs}
          placeholder="30"
          suffix={t('settings.seconds')}
          value={settings.commandTimeoutSecs}
          onValueChange={(commandTimeoutSecs) => change(() => ({ commandTimeoutSecs }))}
        />
        <InlineNumberField
          label={t('settings.recentOutputLines')}
          integer
          {...aiSettingLimits.recentOutputLines}
          placeholder="50"
          suffix={t('settings.lines')}
          value={settings.recentOutputLines}
          onValueChange={(recentOutputLines) => change(() => ({ recentOutputLines }))}
        />
      </FormRows>
    </SettingsSection>
  );
}

/** The second model that looks at what the first one wants to do. */
function ReviewSettings({ settings, change }: PolicySectionProps) {
  const { t } = useTranslation('ai');
  // An empty string in either means to follow: the profile of the conversation, or the model of
  // the profile. Choosing another profile also empties the model, because a name from the former
  // profile need not exist in the new one.
  const { approvalReviewProfileId, approvalReviewModel } = settings;
  // Undefined when the review follows the conversation, and also when no stored profile has the
  // id.
  const chosen = settings.builtin.profiles.find(({ id }) => id === approvalReviewProfileId);
  // Without a profile of its own, the review offers the models of the active one. The label of the
  // empty model option makes the same distinction.
  const { model, models } = chosen ?? getActiveBuiltinProfile(settings);
  // The stored name comes first, so it has an option even if the profile no longer lists it. With
  // b stored, a as the profile's model and a, b listed, this gives b, a, a, b, and the set below
  // leaves b, a. Blank names are dropped, as the empty value is already taken by the option to
  // follow.
  const names = [approvalReviewModel, model, ...models].map((name) => name.trim()).filter(Boolean);
  return (
    <>
      <ChoiceSetting
        label={t('settings.approvalReviewProfile')}
        value={approvalReviewProfileId}
        note={t('settings.approvalReviewProfileHint')}
        options={[
          { value: '', label: t('settings.approvalReviewProfileFollowConversation') },
          ...offeredProfiles(settings).map(({ id, name, baseUrl }) => ({
            value: id,
            label: name || baseUrl,
          })),
        ]}
        onChange={(id) => change(() => ({ approvalReviewProfileId: id, approvalReviewModel: '' }))}
      />
      <HostFormCardDivider />
      <ChoiceSetting
        label={t('settings.approvalReviewModel')}
        value={approvalReviewModel}
        note={t('settings.approvalReviewModelHint')}
        options={[
          {
            value: '',
            label: t(
              chosen ? 'settings.approvalReviewModelFollowProfile' : 'settings.followConversationModel',
            ),
          },
          ...[...new Set(names)].map((name) => ({ value: name, label: name })),
        ]}
        onChange={(name) => change(() => ({ approvalReviewModel: name }))}
      />
      <HostFormCardDivider />
      <InlineNumberField
        label={t('settings.approvalReviewTimeout')}
        integer
        {...aiSettingLimits.approvalReviewTimeoutSecs}
        placeholder="60"
        suffix={t('settings.seconds')}
        value={settings.approvalReviewTimeoutSecs}
        onValueChange={(approvalReviewTimeoutSecs) => change(() => ({ approvalReviewTimeoutSecs }))}
      />
    </>
  );
}
