import { useId, useState } from 'react';
import alert from './alert-dialog.module.css';
import { AppDialog } from './app-dialog.tsx';
import { Button } from './button.tsx';
import { Input } from './form-input.tsx';
import styles from './native-text-prompt.module.css';
import { Text } from './text.tsx';

interface NativeTextPromptProps {
  visible: boolean;
  title: string;
  message?: string | undefined;
  /** The field's text each time the prompt opens. */
  initialValue?: string;
  placeholder?: string | undefined;
  cancelLabel: string;
  confirmLabel: string;
  /** Why a text can't be confirmed. */
  validationMessage?: string | undefined;
  /** The answer is being worked on: nothing can be changed or closed. */
  busy?: boolean;
  /** For a prompt above a panel that is always dark. */
  colorScheme?: 'dark' | 'light';
  validate?: (text: string) => boolean;
  onClose: () => void;
  onSubmit: (text: string) => void;
}

/** An alert that asks for a line of text. */
export function NativeTextPrompt({
  visible,
  title,
  message,
  initialValue = '',
  placeholder,
  cancelLabel,
  confirmLabel,
  validationMessage,
  busy = false,
  colorScheme,
  validate = () => true,
  onClose,
  onSubmit,
}: NativeTextPromptProps) {
  const id = useId();
  const [text, setText] = useState(initialValue);
  const [opened, setOpened] = useState({ visible, initialValue });
  if (opened.visible !== visible || opened.initialValue !== initialValue) {
    setOpened({ visible, initialValue });
    // While it closes it keeps what was typed.
    if (visible) setText(initialValue);
  }
  const isValid = validate(text);
  const explanation = !isValid && validationMessage;

  return (
    <AppDialog
      visible={visible}
      accessibilityLabel={title}
      dismissible={!busy}
      frameStyle={{ maxWidth: 360, background: 'var(--surface-raised)', colorScheme }}
      onClose={onClose}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          if (isValid && !busy) onSubmit(text);
        }}
      >
        <h2 className={alert.title}>{title}</h2>
        {message && <p className={alert.message}>{message}</p>}
        <Input
          autoFocus
          className={styles.field}
          aria-label={title}
          // What stood there already is not wrong.
          aria-invalid={(!isValid && text !== initialValue) || undefined}
          aria-describedby={explanation ? id : undefined}
          enterKeyHint="done"
          placeholder={placeholder}
          disabled={busy}
          value={text}
          onFocus={({ target }) => target.select()}
          onChange={(event) => setText(event.target.value)}
        />
        <Text id={id} className={styles.explanation} role="status">
          {explanation}
        </Text>
        <div className={alert.buttons}>
          <Button
            variant="secondary"
            className={alert.button}
            label={cancelLabel}
            disabled={busy}
            onClick={onClose}
          />
          <Button
            type="submit"
            className={alert.button}
            label={confirmLabel}
            loading={busy}
            disabled={!isValid}
          />
        </div>
      </form>
    </AppDialog>
  );
}
