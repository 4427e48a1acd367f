import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { DoubtfulPaste } from '#contract/terminal-view.ts';
import type { TerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';
import { terminalColors } from '#terminal/terminal-colors.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { CodeBox } from '#ui/controls/code-box.tsx';
import { ExactText } from '#ui/controls/exact-text.tsx';
import question from '#ui/controls/question.module.css';
import { QuestionQueue } from '#ui/controls/question-queue.ts';
import { returnFocus } from '#ui/controls/return-focus.ts';
import { ScrollPart } from '#ui/controls/scroll-part.tsx';
import { Text } from '#ui/controls/text.tsx';
import { ToggleSwitch } from '#ui/controls/toggle-switch.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './paste-dialog.module.css';

/** A megabyte in one piece takes the browser seconds. Of these, it lays out what comes into sight. */
const pieces = /(?:[^\n]+\n?|\n){1,100}/g;

type PasteQueue = QuestionQueue<DoubtfulPaste, 'once' | 'always'>;

/** Asks for one terminal, which has this connection. While it opens, the text is for the shell that comes. */
export function useDoubtfulPastes(connection: string | null) {
  const [queue] = useState<PasteQueue>(() => new QuestionQueue());
  /** Lines may run unasked, until the connection ends. A page that loads anew asks again, too. */
  const isTrusted = useRef(false);
  useEffect(() => {
    if (!connection) return;
    return () => {
      isTrusted.current = false;
      queue.answer(null);
    };
  }, [queue, connection]);
  const ask = async (paste: DoubtfulPaste) => {
    if (isTrusted.current && !paste.isTurned) return true;
    const answer = await queue.ask(paste);
    if (answer === 'always') isTrusted.current = true;
    return answer !== null;
  };
  return { queue, ask };
}

interface PasteDialogProps {
  queue: PasteQueue;
  /** Its terminal is the one in front. */
  active: boolean;
  theme: TerminalResolvedTheme;
}

/** Shows a text before it is pasted. */
export function PasteDialog({ queue, active, theme }: PasteDialogProps) {
  const { t } = useTranslation('terminal');
  const shown = useSyncExternalStore(queue.listen, queue.shown);
  if (!shown) return null;
  return (
    <AppDialog
      visible={active && shown.isOpen}
      accessibilityLabel={t('paste.title')}
      frameStyle={{ ...terminalColors(theme), maxWidth: 640, background: 'var(--surface-raised)' }}
      onClose={() => queue.answer(null)}
      onClosed={() => queue.showNext()}
    >
      <Question paste={shown.question} onAnswer={(answer) => queue.answer(answer)} />
    </AppDialog>
  );
}

interface QuestionProps {
  paste: DoubtfulPaste;
  onAnswer: (answer: 'once' | 'always' | null) => void;
}

function Question({ paste: { text, runs, isTurned }, onAnswer }: QuestionProps) {
  const { t } = useTranslation('terminal');
  const { t: common } = useTranslation();
  const { t: tools } = useTranslation('tools');
  const [isLast, setIsLast] = useState(false);
  const body = useRef<HTMLElement>(null);
  // The keys scroll it, and Enter, which many press after they have pasted, does nothing there.
  useEffect(() => {
    if (body.current) returnFocus(body.current);
  }, []);
  return (
    <div className={question.frame}>
      <h2 className={question.title}>{t('paste.title')}</h2>
      {runs && (
        <Text as="p" className={question.note}>
          {t('paste.runs')}
        </Text>
      )}
      {isTurned && (
        <Text as="p" className={question.note}>
          {t('paste.turned')}
        </Text>
      )}
      <ScrollPart ref={body} className={styles.text} aria-label={t('paste.title')} tabIndex={0}>
        <CodeBox>
          {text.match(pieces)?.map((piece, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the text stays as it is.
            <span key={index} className={styles.piece}>
              <ExactText text={piece} />
            </span>
          ))}
        </CodeBox>
      </ScrollPart>
      {!isTurned && (
        <div className={styles.choice}>
          <Text className={styles.choiceText}>{t('paste.unasked')}</Text>
          <ToggleSwitch accessibilityLabel={t('paste.unasked')} value={isLast} onValueChange={setIsLast} />
        </div>
      )}
      <fieldset className={question.buttons} aria-disabled={!useIsSeen(true)} data-grave="">
        <Button variant="secondary" label={common('actions.cancel')} onClick={() => onAnswer(null)} />
        <Button
          label={tools('terminalKeyboard.paste')}
          onClick={() => onAnswer(isLast ? 'always' : 'once')}
        />
      </fieldset>
    </div>
  );
}
