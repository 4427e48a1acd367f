/*
 * Shows the diagnostics log as text and lets the user share, reread or clear it. One state string
 * holds the log: load fills it when the screen opens, on refresh and after clearing, and share
 * prefers it to a new read. Each action catches its own errors and reports them as a toast, so the
 * screen stays usable after a failure. Sharing goes through a file in the cache directory.
 */
import { RefreshCw, Share, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  clearDiagnostics,
  isDiagnosticsAvailable,
  readDiagnostics,
} from '#core/diagnostics/engine-diagnostics.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import styles from './diagnostics-screen.module.css';

/** The log of faults, for problem reports. */
export function DiagnosticsScreen() {
  const { t } = useTranslation('settings');
  // Blank stands for both "not read yet" and "nothing logged"; the screen shows a note instead of
  // the text in either case.
  const [log, setLog] = useState('');
  // Starts as true because the first read begins in an effect, after the first render; the refresh
  // row is thus busy from the start.
  const [isLoading, setIsLoading] = useState(true);
  const [isSharing, setIsSharing] = useState(false);

  // Handles its own errors, so callers can await it or ignore its promise. After a failed read the
  // earlier text stays, since setLog is reached only once the read has succeeded.
  const load = async () => {
    setIsLoading(true);
    try {
      setLog(await readDiagnostics());
    } catch (error) {
      toast.error(t('diagnostics.loadFailed'), { description: translateError(error) });
    } finally {
      setIsLoading(false);
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once; later the user asks for it.
  useEffect(() => void load(), []);

  const share = async () => {
    setIsSharing(true);
    try {
      // What is on the screen is shared as it stands, even if more has been logged since. A blank
      // log, such as "\n", is read once more, which covers a press before the first load has
      // ended; that text isn't put on the screen.
      const text = log.trim() ? log : await readDiagnostics();
      if (text.trim()) await shareLog(t('diagnostics.title'), text);
      else toast.message(t('diagnostics.shareUnavailable'));
    } catch (error) {
      toast.error(t('diagnostics.shareFailed'), { description: translateError(error) });
    } finally {
      setIsSharing(false);
    }
  };

  const clear = async () => {
    const isSure = await confirmAction({
      title: t('diagnostics.clearTitle'),
      message: t('diagnostics.clearMessage'),
      confirmLabel: t('diagnostics.clearConfirm'),
    });
    // A refusal ends here, before anything has been touched.
    if (!isSure) return;
    try {
      await clearDiagnostics();
      toast.success(t('diagnostics.cleared'));
      // Must follow the clearing, or the old text would be read back. A failure in this read is
      // reported by load itself and doesn't reach the catch below.
      await load();
    } catch (error) {
      toast.error(t('diagnostics.loadFailed'), { description: translateError(error) });
    }
  };

  return (
    <SettingsPage title={t('diagnostics.title')} contentWidth="list">
      <section>
        <SectionHeader title={t('diagnostics.actions')} />
        <RowGroup density="compact">
          <SettingsRow
            icon={Share}
            density="compact"
            title={t('diagnostics.rows.share')}
            subtitle={t('diagnostics.shareSubtitle')}
            showChevron={false}
            busy={isSharing}
            onPress={share}
          />
          <SettingsRow
            icon={RefreshCw}
            density="compact"
            title={t('diagnostics.rows.refresh')}
            showChevron={false}
            busy={isLoading}
            onPress={load}
          />
          <SettingsRow
            icon={Trash2}
            density="compact"
            title={t('diagnostics.rows.clear')}
            showChevron={false}
            onPress={clear}
          />
        </RowGroup>
      </section>
      <section>
        <SectionHeader title={t('diagnostics.content')} />
        <GroupedSection className={styles.log}>
          {log.trim() ? (
            <Text as="pre" variant="code" className={styles.text}>
              {log.trimEnd()}
            </Text>
          ) : (
            <Text className={styles.note}>
              {t(isDiagnosticsAvailable() ? 'diagnostics.empty' : 'diagnostics.unavailable')}
            </Text>
          )}
        </GroupedSection>
      </section>
    </SettingsPage>
  );
}

async function shareLog(title: string, text: string): Promise<void> {
  const { files, share } = platform();
  // The time in milliseconds keeps the names of successive exports apart.
  const uri = `${files.cacheDirectory}/diagnostics/velmora-diagnostics-${Date.now()}.log`;
  // Has to be finished before sharing, which is given the file's address and not the text.
  await files.writeText(uri, text);
  await share.file(title, uri, 'text/plain');
}
