import { Copy } from 'lucide-react';
import { shortened } from '#tools/sheet/shortened.ts';
import { Button } from '#ui/controls/button.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './command-line.module.css';

/** In characters. A program may have been given megabytes; copied, they are all there. */
const longestShown = 10_000;

interface CommandLineProps {
  /** May be empty: the system's own processes have none. */
  command: string;
  onCopy: (command: string) => void;
}

export function CommandLine({ command, onCopy }: CommandLineProps) {
  const { t } = useTranslation('tools');
  return (
    <section>
      <header className={styles.header}>
        <SectionHeader title={t('processes.detail.command')} />
        <Button
          variant="ghost"
          size="sm"
          icon={Copy}
          label={t('processes.actions.copyCommand')}
          disabled={!command}
          onClick={() => onCopy(command)}
        />
      </header>
      <Text as="pre" variant="code" className={styles.command}>
        {shortened(command, longestShown) || '—'}
      </Text>
    </section>
  );
}
