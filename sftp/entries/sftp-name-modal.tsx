import { useState } from 'react';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { Input } from '#ui/controls/form-input.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useSaving } from '#ui/form/use-saving.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './sftp-name-modal.module.css';

export interface NameRequest {
  title: string;
  description: string;
  initialValue: string;
  actionLabel: string;
  /** Rejects with what is wrong: the dialog then stays. */
  submit: (name: string) => Promise<void>;
}

interface SFTPNameModalProps {
  /** Null: the dialog is closed. */
  request: NameRequest | null;
  onClose: () => void;
}

/** Asks for the name of a new folder, or for another name. */
export function SFTPNameModal({ request, onClose }: SFTPNameModalProps) {
  const { t } = useTranslation('sftp');
  const { t: common } = useTranslation('common');
  const [shown, setShown] = useState(request);
  const [name, setName] = useState('');
  const { saving: isBusy, message, setMessage, save } = useSaving();
  if (request && request !== shown) {
    setShown(request);
    setName(request.initialValue);
    setMessage(null);
  }

  async function submit(): Promise<void> {
    if (!request || !name.trim()) return;
    await save(async () => {
      await request.submit(name);
      onClose();
    });
  }

  return (
    <AppDialog
      visible={request !== null}
      accessibilityLabel={shown?.title ?? ''}
      dismissible={!isBusy}
      onClose={onClose}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <div>
          <Text as="h2" className={styles.title}>
            {shown?.title}
          </Text>
          <Text as="p" className={styles.description}>
            {shown?.description}
          </Text>
        </div>
        <Input
          autoFocus
          aria-label={shown?.title}
          enterKeyHint="done"
          placeholder={t('namePlaceholder')}
          readOnly={isBusy}
          value={name}
          onChange={(event) => setName(event.target.value)}
          onFocus={(event) => event.target.select()}
        />
        <FormMessage message={message} />
        <div className={styles.buttons}>
          <Button variant="secondary" label={common('actions.cancel')} disabled={isBusy} onClick={onClose} />
          <Button type="submit" label={shown?.actionLabel ?? ''} loading={isBusy} disabled={!name.trim()} />
        </div>
      </form>
    </AppDialog>
  );
}
