/*
 * Asks for one line of text in a dialog and hands it to the caller's `onSubmit`. The typed text
 * lives here and starts again from `initialValue` at each opening, whereas `visible` belongs to
 * the caller, who has to change it in `onClose`. Submitting the form runs `submit` through `save`,
 * whose state locks the field and the buttons and supplies the refusal shown under the field.
 */
import { useId, useState } from 'react';
import { useSaving } from '#ui/form/use-saving.ts';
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
  /** For a prompt above a panel that is always dark. */
  colorScheme?: 'dark' | 'light';
  /**
   * Runs on each render with the current text, so it should be quick and free of side effects.
   * Without it any text can be confirmed, even an empty one.
   */
  validate?: (text: string) => boolean;
  onClose: () => void;
  /** Rejects with what is wrong. */
  onSubmit: (text: string) => Promise<unknown>;
}

/** An alert that asks for a line of text. It closes once that is done: with a refusal, the text stays to be corrected. */
export function NativeTextPrompt({
  visible,
  title,
  message,
  initialValue = '',
  placeholder,
  cancelLabel,
  confirmLabel,
  colorScheme,
  validate = () => true,
  onClose,
  onSubmit,
}: NativeTextPromptProps) {
  const id = useId();
  const [text, setText] = useState(initialValue);
  const { saving, isHeld, message: refusal, setMessage: setRefusal, save } = useSaving();
  const [opened, setOpened] = useState({ visible, initialValue });
  // Compared during rendering rather than in an effect, so that React starts over with the right
  // text before the old one is painted. The new pair has to be stored at once, or the condition
  // would stay true and render without end. A changed `initialValue` also replaces the text of a
  // prompt that is already open.
  if (opened.visible !== visible || opened.initialValue !== initialValue) {
    setOpened({ visible, initialValue });
    // While it closes it keeps what was typed.
    if (visible) {
      setText(initialValue);
      setRefusal(null);
    }
  }
  const isValid = validate(text);
  const submit = () =>
    save(async () => {
      // The order matters: a rejection here skips `onClose`, which leaves the prompt open with its
      // text.
      await onSubmit(text);
      onClose();
    });

  return (
    <AppDialog
      visible={visible}
      accessibilityLabel={title}
      dismissible={!isHeld}
      frameStyle={{ maxWidth: 360, background: 'var(--surface-raised)', colorScheme }}
      onClose={onClose}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Otherwise the browser would send the form itself and load the page anew.
          event.preventDefault();
          if (isValid) void submit();
        }}
      >
        <h2 className={alert.title}>{title}</h2>
        {message && <p className={alert.message}>{message}</p>}
        <Input
          autoFocus
          className={styles.field}
          aria-label={title}
          // What stood there already is not wrong.
          aria-invalid={Boolean(refusal) || (!isValid && text !== initialValue) || undefined}
          aria-describedby={refusal ? id : undefined}
          enterKeyHint="done"
          placeholder={placeholder}
          readOnly={saving}
          value={text}
          onFocus={({ target }) => target.select()}
          onChange={(event) => {
            setText(event.target.value);
            // A refusal was about the text that was sent, so the first edit removes it.
            setRefusal(null);
          }}
        />
        <Text id={id} className={styles.explanation} role="status">
          {refusal}
        </Text>
        <div className={alert.buttons}>
          <Button
            variant="secondary"
            className={alert.button}
            label={cancelLabel}
            disabled={isHeld}
            onClick={onClose}
          />
          <Button
            type="submit"
            className={alert.button}
            label={confirmLabel}
            loading={saving}
            disabled={!isValid}
          />
        </div>
      </form>
    </AppDialog>
  );
}
