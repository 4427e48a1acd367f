import { Check, Pencil } from 'lucide-react';
import { getZorvaneProfileLabel, type ZorvaneInstance } from '#session/bastion/zorvane-profile.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import styles from './profile-row.module.css';

interface ProfileRowProps {
  profile: ZorvaneInstance;
  isActive: boolean;
  isChanging: boolean;
  disabled: boolean;
  onSelect: () => void;
  onDelete: () => void;
}

export function ProfileRow({ profile, isActive, isChanging, disabled, onSelect, onDelete }: ProfileRowProps) {
  const { t } = useTranslation('sync');
  const { t: common } = useTranslation('common');
  const name = getZorvaneProfileLabel(profile);
  const { baseUrl, accountUsername, credentialId, sshProxyEnabled } = profile;
  const details = [
    accountUsername.trim(),
    t(credentialId ? 'zorvane.authModes.privateKey' : 'zorvane.authModes.ticket'),
    t(sshProxyEnabled ? 'zorvane.modes.proxy' : 'zorvane.modes.direct'),
  ];
  return (
    <SwipeableRow
      actions={[
        {
          label: common('actions.delete'),
          accessibilityLabel: t('zorvane.delete', { name }),
          tone: 'danger',
          onPress: onDelete,
        },
      ]}
    >
      <div className={classNames(styles.row, isActive && styles.active)} aria-current={isActive || undefined}>
        <button
          type="button"
          className={styles.choice}
          aria-pressed={isActive}
          aria-busy={isChanging || undefined}
          disabled={disabled}
          onClick={onSelect}
        >
          <span className={styles.texts}>
            <Text lines={1} className={styles.name}>
              {name}
            </Text>
            <Text lines={1} variant="rowDetail">
              {URL.parse(baseUrl)?.host || baseUrl || t('zorvane.unconfiguredUrl')}
            </Text>
            <Text lines={1} variant="rowDetail">
              {details.filter(Boolean).join(' · ')}
            </Text>
          </span>
          {isChanging && <Spinner size={18} />}
          {isActive && !isChanging && (
            <span className={styles.current}>
              <Check size={17} strokeWidth={2.5} />
              {t('zorvane.current')}
            </span>
          )}
        </button>
        <IconButton
          icon={Pencil}
          appearance="plain"
          accessibilityLabel={t('zorvane.edit', { name })}
          disabled={disabled}
          onClick={() => navigation.push('/zorvane-profile', { profileId: profile.id })}
        />
      </div>
    </SwipeableRow>
  );
}
