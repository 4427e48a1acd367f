import { Copy } from 'lucide-react';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './public-key-card.module.css';
import { usePublicKey } from './use-public-key.ts';

interface PublicKeyCardProps {
  privateKey: string;
  passphrase: string;
}

/** What a server must know about the key. */
export function PublicKeyCard({ privateKey, passphrase }: PublicKeyCardProps) {
  const { t } = useTranslation('credentials');
  const derived = usePublicKey(privateKey, passphrase);
  const publicKey = derived?.publicKey;

  const copy = async () => {
    if (!publicKey) return;
    try {
      await platform().clipboard.write(publicKey);
      toast.success(t('actions.publicKeyCopied'));
    } catch (error) {
      toast.error(translateError(error));
    }
  };
  return (
    <GroupedSection className={styles.card}>
      <div className={styles.texts}>
        <Text className={styles.title}>{t('actions.copyPublicKeyShort')}</Text>
        {publicKey ? (
          <Text className={styles.key}>{publicKey}</Text>
        ) : (
          <Text className={styles.state} role="status">
            {derived?.failure
              ? t('form.publicKeyUnavailable', { reason: derived.failure })
              : t('actions.checkingPublicKey')}
          </Text>
        )}
      </div>
      {publicKey && (
        <IconButton
          icon={Copy}
          appearance="plain"
          accessibilityLabel={t('actions.copyPublicKey')}
          onClick={copy}
        />
      )}
    </GroupedSection>
  );
}
