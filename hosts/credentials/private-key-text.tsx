import { Copy, FileKey } from 'lucide-react';
import { type DragEvent, useId } from 'react';
import { platform } from '#platform/platform.ts';
import { Button } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { type PickedPrivateKey, pickPrivateKey, readPrivateKey } from './pick-private-key.ts';
import styles from './private-key-text.module.css';

interface PrivateKeyTextProps {
  value: string;
  loading?: boolean;
  /** Blurs the key until the field is entered: a stored one is rarely opened to be read. */
  concealed?: boolean;
  onChange: (text: string) => void;
  onPick: (picked: PickedPrivateKey) => void;
  onError: (error: unknown) => void;
}

/** A private key, typed, pasted or taken from a file. */
export function PrivateKeyText({
  value,
  loading = false,
  concealed = false,
  onChange,
  onPick,
  onError,
}: PrivateKeyTextProps) {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  const id = useId();

  const copy = async () => {
    try {
      await platform().clipboard.write(value, { sensitive: true });
      toast.success(t('actions.privateKeyCopied'));
    } catch (error) {
      onError(error);
    }
  };
  const chooseFile = async () => {
    try {
      const { pickers, files } = platform();
      const picked = await pickPrivateKey(pickers, files);
      if (picked) onPick(picked);
    } catch (error) {
      onError(error);
    }
  };
  const drop = (event: DragEvent) => {
    const [file] = event.dataTransfer.files;
    if (file && !loading) readPrivateKey(file, () => file.text()).then(onPick, onError);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button that chooses a file does the same.
    <div className={styles.column} onDrop={drop}>
      <div className={styles.header}>
        <Text id={id} className={styles.label}>
          {t('types.privateKey')}
        </Text>
        {value.trim() && (
          <Button
            variant="ghost"
            size="sm"
            icon={Copy}
            aria-label={t('actions.copyPrivateKey')}
            onClick={copy}
          >
            {commonText('actions.copy')}
          </Button>
        )}
        <Button variant="ghost" size="sm" icon={FileKey} disabled={loading} onClick={chooseFile}>
          {t('actions.chooseFile')}
        </Button>
      </div>
      <CodeArea
        className={classNames(concealed && styles.concealed)}
        aria-labelledby={id}
        placeholder={t(loading ? 'form.loadingPrivateKey' : 'form.privateKeyPlaceholder')}
        disabled={loading}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
