/*
 * Draws one provider as a card that can be chosen, tested and swiped for further actions. It keeps
 * no state and changes nothing itself: every press goes to a callback of the list around it, which
 * also says whether the card is active or under test. Choosing and testing are two buttons side by
 * side, as one button can't contain another.
 */
import { Zap } from 'lucide-react';
import { Button } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { type BuiltinProfile, isOfficialBuiltinProfile } from './builtin-profile.ts';
import styles from './profile-card.module.css';
import { getBuiltinPreset } from './provider-presets.ts';

interface ProfileCardProps {
  profile: BuiltinProfile;
  active: boolean;
  /** Its connection test runs. */
  testing: boolean;
  /**
   * Separate from testing because the list sets it on all cards while one test runs, and only the
   * tested card shows the spinner.
   */
  testDisabled: boolean;
  onPress: () => void;
  onTest: () => void;
  onEdit: () => void;
  onDuplicate: () => void;
  /** Null for one that can't go. */
  onDelete: (() => void) | null;
}

/**
 * From the stored API type to the last part of its translation key. The texts for openai are under
 * chat.
 */
const apiTypes = { anthropic: 'anthropic', openai_responses: 'responses', openai: 'chat' } as const;

/** A provider that answers when it is the chosen one. */
export function ProfileCard({
  profile,
  active,
  testing,
  testDisabled,
  onPress,
  onTest,
  onEdit,
  onDuplicate,
  onDelete,
}: ProfileCardProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  const { name } = profile;
  // The visible label is the same on each card, so the accessible one carries the profile's name.
  const edit = {
    label: common('actions.edit'),
    accessibilityLabel: t('settings.edit', { name }),
    onPress: onEdit,
  };
  const copy = {
    label: common('actions.copy'),
    accessibilityLabel: t('settings.copy', { name }),
    tone: 'neutral',
    onPress: onDuplicate,
  } as const;
  // Stays null without onDelete, and the list of actions then leaves it out.
  const remove = onDelete && {
    label: common('actions.delete'),
    accessibilityLabel: t('settings.delete', { name }),
    tone: 'danger' as const,
    onPress: onDelete,
  };
  // The official profile can only be edited, even if onDelete was passed. Others can be copied
  // too, and deleted if the list allows it.
  const actions = isOfficialBuiltinProfile(profile) ? [edit] : [edit, copy, ...(remove ? [remove] : [])];
  const type = t(`settings.apiTypes.${apiTypes[profile.apiType]}`);
  return (
    <SwipeableRow actions={actions}>
      <div className={classNames(styles.card, active && styles.active)} aria-current={active || undefined}>
        {/* biome-ignore lint/a11y/useSemanticElements: a radio input can't hold the lines of a card. */}
        <button type="button" role="radio" aria-checked={active} className={styles.choice} onClick={onPress}>
          <span className={styles.line}>
            <Text lines={1} className={styles.name}>
              {name}
            </Text>
            {active && <StatusPill tone="info" label={t('settings.current')} />}
          </span>
          <Text lines={1} className={styles.detail}>
            {getBuiltinPreset(profile.presetId).name} · {type}
          </Text>
          <Text lines={1} className={styles.detail}>
            {profile.model || t('settings.modelNotConfigured')}
          </Text>
        </button>
        <Button
          variant="ghost"
          size="icon"
          className={styles.test}
          aria-label={t('settings.test', { name })}
          disabled={testDisabled}
          onClick={onTest}
        >
          {testing ? <Spinner size={18} /> : <Zap size={19} />}
        </Button>
      </div>
    </SwipeableRow>
  );
}
