/*
 * Lists the providers on offer and lets the user choose, test, copy, edit, add and delete them.
 * Adding and editing happen on a page of their own; the rest is done from here. Changes are worked
 * out by functions that get the settings and return only the part to replace. Deleting needs the
 * most care, since the active profile and the one for reviews may be the one that goes.
 */
import { Plus } from 'lucide-react';
import { testAIProfile } from '#ai/agent/test-ai-profile.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import styles from './ai-settings.module.css';
import type { AISettings } from './ai-settings.ts';
import type { BuiltinProfile } from './builtin-profile.ts';
import { offeredProfiles } from './offered-profiles.ts';
import { ProfileCard } from './profile-card.tsx';
import { SettingsSection } from './settings-section.tsx';
import type { ChangeAISettings } from './use-ai-settings.ts';

interface ProfilesSectionProps {
  settings: AISettings;
  change: ChangeAISettings;
}

/** The providers, one of which answers. */
export function ProfilesSection({ settings, change }: ProfilesSectionProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  // The id of the profile under test, or null. As long as it is set, the test buttons of all cards
  // are disabled, so one test runs at a time.
  const { running: testedId, run } = useRunning();
  // Can be shorter than the stored list, which is the one that decides whether deleting is
  // possible: the last stored profile has to stay.
  const profiles = offeredProfiles(settings);
  const { activeProfileId } = settings.builtin;
  const add = () => navigation.push('/ai-profile', { mode: 'add' });

  const test = (profile: BuiltinProfile) =>
    run(profile.id, t('settings.alerts.connectionFailed'), async () => {
      // The connection test is given the time limit that is set for commands.
      const description = await testAIProfile(profile, settings.commandTimeoutSecs);
      toast.success(i18n.t('ai:settings.connectionSuccess'), { description });
    });

  return (
    <SettingsSection
      title={t('settings.profiles')}
      detail={common('counts.item', { count: profiles.length })}
      action={
        <IconButton icon={Plus} tone="primary" accessibilityLabel={t('settings.addProfile')} onClick={add} />
      }
    >
      {profiles.length === 0 && (
        <EmptyState
          compact
          title={t('chat.configureTitle')}
          description={t('chat.configureDescription')}
          actionLabel={t('settings.addProfile')}
          onAction={add}
        />
      )}
      <div role="radiogroup" aria-label={t('settings.profiles')}>
        {profiles.length > 0 && (
          <RowGroup>
            {profiles.map((profile) => (
              <ProfileCard
                key={profile.id}
                profile={profile}
                active={profile.id === activeProfileId}
                testing={profile.id === testedId}
                testDisabled={testedId !== null}
                onPress={() => {
                  // Pressing the active card again changes nothing, so no change is sent.
                  if (profile.id !== activeProfileId) {
                    change(({ builtin }) => ({ builtin: { ...builtin, activeProfileId: profile.id } }));
                  }
                }}
                onTest={() => void test(profile)}
                onEdit={() => navigation.push('/ai-profile', { profileId: profile.id })}
                onDuplicate={() => {
                  // The place for the copy is looked up in the settings handed to the function,
                  // not in those that were rendered.
                  change((current) => withCopy(current, profile));
                  toast.success(i18n.t('ai:settings.copySuccess'));
                }}
                onDelete={
                  settings.builtin.profiles.length > 1
                    ? () =>
                        void askToDeleteProfile(profile, () =>
                          change((now) => withoutProfile(now, profile.id)),
                        )
                    : null
                }
              />
            ))}
          </RowGroup>
        )}
      </div>
      {profiles.length > 0 && <Text className={styles.note}>{t('settings.profileHint')}</Text>}
    </SettingsSection>
  );
}

const askToDeleteProfile = ({ name }: BuiltinProfile, remove: () => void): Promise<void> =>
  askToDelete({
    title: i18n.t('ai:settings.alerts.deleteTitle'),
    message: i18n.t('ai:settings.alerts.deleteDescription', { name }),
    failureTitle: i18n.t('ai:settings.alerts.saveFailed'),
    // Runs through askToDelete, which gets the title for a failure as well.
    run: async () => remove(),
  });

/** Right after the original. */
function withCopy({ builtin }: AISettings, original: BuiltinProfile): Partial<AISettings> {
  // A deep clone, so that the copy shares no nested object, such as the custom request body, with
  // the original. The new id follows the spread because it has to replace the original's.
  const copy = {
    ...structuredClone(original),
    id: crypto.randomUUID(),
    name: i18n.t('ai:settings.copyName', { name: original.name }),
  };
  const at = builtin.profiles.findIndex(({ id }) => id === original.id);
  // Copying b in a, b, c finds it at 1 and inserts at 2, which gives a, b, copy, c. If the
  // original is gone, the copy goes to the end.
  const profiles = builtin.profiles.toSpliced(at < 0 ? builtin.profiles.length : at + 1, 0, copy);
  return { builtin: { ...builtin, profiles } };
}

function withoutProfile(settings: AISettings, id: string): Partial<AISettings> {
  const { builtin, approvalReviewProfileId } = settings;
  const profiles = builtin.profiles.filter((profile) => profile.id !== id);
  // Only deleting the active profile moves the choice; otherwise the active id stays as it is.
  const isActive = builtin.activeProfileId === id;
  // Looks among the profiles that remain, so the deleted one can't be picked again. The first one
  // on offer is preferred, as a stored official profile may be hidden in this build. Only if none
  // is on offer does the first stored one take over.
  const next = offeredProfiles({ ...settings, builtin: { ...builtin, profiles } })[0] ?? profiles[0];
  // If the reviews used the deleted profile, they go back to following the conversation, and the
  // model is emptied with it. Otherwise the spread of false adds nothing and both settings stay
  // untouched.
  return {
    builtin: {
      ...builtin,
      profiles,
      activeProfileId: isActive ? (next?.id ?? '') : builtin.activeProfileId,
    },
    ...(approvalReviewProfileId === id && { approvalReviewProfileId: '', approvalReviewModel: '' }),
  };
}
