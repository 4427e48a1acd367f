import { useState } from 'react';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { Input } from '#ui/controls/form-input.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import type { SheetPresence } from '#ui/controls/kept.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useSaving } from '#ui/form/use-saving.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './sftp-name-modal.module.css';

export interface NameRequest {
  title: string;
  description: string;
  initialValue: string;
  /** What is typed takes the place of this beginning: a file keeps its ending. */
  marked?: string;
  actionLabel: string;
  /** Rejects with what is wrong: the dialog then stays. */
  submit: (name: string) => Promise<void>;
}

interface SFTPNameModalProps extends SheetPresence {
  request: NameRequest;
  onClose: () => void;
}

/** Asks for the name of a new folder, or for another name. */
export function SFTPNameModal({ request, onClose, ...presence }: SFTPNameModalProps) {
  const { t } = useTranslation('sftp');
  const { t: common } = useTranslation('common');
  const { title, description, initialValue, actionLabel } = request;
  const [name, setName] = useState(initialValue);
  const { saving: isBusy, message, save } = useSaving();

  async function submit(): Promise<void> {
    if (!name.trim()) return;
    await save(async () => {
      await request.submit(name);
      onClose();
    });
  }

  return (
    <AppDialog {...presence} accessibilityLabel={title} dismissible={!isBusy} onClose={onClose}>
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <div>
          <Text as="h2" className={styles.title}>
            {title}
          </Text>
          <Text as="p" className={styles.description}>
            {description}
          </Text>
        </div>
        <Input
          autoFocus
          aria-label={title}
          enterKeyHint="done"
          placeholder={t('namePlaceholder')}
          readOnly={isBusy}
          value={name}
          onChange={(event) => setName(event.target.value)}
          onFocus={({ target }) => target.setSelectionRange(0, (request.marked ?? initialValue).length)}
        />
        <FormMessage message={message} />
        <div className={styles.buttons}>
          <Button variant="secondary" label={common('actions.cancel')} disabled={isBusy} onClick={onClose} />
          <Button type="submit" label={actionLabel} loading={isBusy} disabled={!name.trim()} />
        </div>
      </form>
    </AppDialog>
  );
}
