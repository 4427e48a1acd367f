import { type CSSProperties, useState } from 'react';
import { AppPageSheet } from '#ui/controls/app-page-sheet.tsx';
import { Button } from '#ui/controls/button.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { ScrollPart } from '#ui/controls/scroll-part.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LinkedText } from './linked-text.tsx';
import styles from './terminal-debug-log.module.css';

interface TerminalDebugLogProps {
  lines: readonly string[] | null;
  colors: CSSProperties | undefined;
}

/** What happened on the way to the server, for whoever wants to know more than the message says. */
export function TerminalDebugLog({ lines, colors }: TerminalDebugLogProps) {
  const { t } = useTranslation('terminal');
  const [isOpen, setIsOpen] = useState(false);
  if (!lines?.length) return null;
  const title = t('connection.debugLog');
  const close = () => setIsOpen(false);
  return (
    <>
      <Button variant="ghost" label={title} aria-haspopup="dialog" onClick={() => setIsOpen(true)} />
      <AppPageSheet visible={isOpen} accessibilityLabel={title} frameStyle={colors ?? {}} onClose={close}>
        <NavigationBar
          variant="sheet"
          title={title}
          contentMaxWidth={592}
          backAccessibilityLabel={t('connection.closeDebugLog')}
          onBack={close}
        />
        <ScrollPart className={styles.lines}>
          {lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added.
            <Text key={index} as="p" variant="code" className={styles.line}>
              <LinkedText text={line} />
            </Text>
          ))}
        </ScrollPart>
      </AppPageSheet>
    </>
  );
}
