import { listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import type { Snippet } from '#core/snippets/snippet-records.ts';
import { listSnippets } from '#core/snippets/snippet-store.host.ts';
import { shownCommand } from '#hosts/snippets/shown-command.ts';
import { snippetSections } from '#hosts/snippets/snippet-sections.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import type { DockToolProps } from './dock-tools.tsx';
import styles from './snippets-panel.module.css';
import { useBastionSnippets } from './use-bastion-snippets.ts';

const listSnippetsAndGroups = () => Promise.all([listSnippets(), listSnippetGroups()]);

/** Saved commands: a tap runs one in the terminal, or only types it, as the snippet says. */
export function SnippetsPanel({ session, interactions }: DockToolProps) {
  const { t } = useTranslation('terminal');
  const { t: commonText } = useTranslation('common');
  const { data, error, retry } = useLibraryData(listSnippetsAndGroups);
  const bastionSnippets = useBastionSnippets(session.managedSession?.zorvaneTarget?.profileId);
  // A tap that was meant for the lost shell, and its folder, runs nothing in the next one.
  const isSeen = useIsSeen(session.managedSession?.nativeSessionId, true);
  if (!data) {
    return error ? (
      <EmptyState
        compact
        title={commonText('states.failed')}
        description={error}
        actionLabel={commonText('actions.retry')}
        onAction={retry}
      />
    ) : null;
  }
  // The prompt of Windows takes the keys that empty a line for text.
  const isWindows = /windows/i.test(session.managedSession?.host?.detectedOS ?? '');
  const onSend = ({ content, manualExecute }: SentSnippet) => {
    if (manualExecute) interactions.send(content);
    else if (isWindows) interactions.send(`${content}\n`);
    else void interactions.runSnippet(content);
  };
  const disabled = !session.canWrite || !isSeen;
  const sections = snippetSections(...data, '', t('snippets.ungrouped'));
  if (sections.length === 0 && bastionSnippets.length === 0) {
    return (
      <EmptyState
        compact
        title={t('snippets.emptyTitle')}
        description={t('snippets.emptyDescription')}
        actionLabel={t('snippets.create')}
        onAction={() => navigation.push('/snippets')}
      />
    );
  }
  return (
    <div className={styles.groups}>
      {sections.map(({ id, caption = '', items }) => (
        <SnippetGroup key={id} title={caption} snippets={items} {...{ disabled, onSend }} />
      ))}
      {bastionSnippets.length > 0 && (
        <SnippetGroup title="Zorvane" snippets={bastionSnippets} {...{ disabled, onSend }} />
      )}
    </div>
  );
}

type SentSnippet = Pick<Snippet, 'content'> & Partial<Pick<Snippet, 'manualExecute'>>;

interface SnippetGroupProps {
  title: string;
  disabled: boolean;
  onSend: (snippet: SentSnippet) => void;
  snippets: readonly (Pick<Snippet, 'id' | 'name'> & SentSnippet)[];
}

function SnippetGroup({ title, snippets, disabled, onSend }: SnippetGroupProps) {
  const { t } = useTranslation('terminal');
  return (
    <section>
      <SectionHeader title={title} />
      {snippets.map((snippet) => (
        <button
          key={snippet.id}
          type="button"
          className={styles.snippet}
          aria-label={t('snippets.run', { name: snippet.name })}
          disabled={disabled}
          // Who taps twice wants it once.
          onClick={({ detail }) => detail < 2 && onSend(snippet)}
        >
          <Text lines={1} className={styles.name}>
            {snippet.name}
          </Text>
          <Text variant="code" lines={1} className={styles.content}>
            {shownCommand(snippet.content)}
          </Text>
        </button>
      ))}
    </section>
  );
}
