import {
  BookOpen,
  ExternalLink,
  FileText,
  Globe,
  MessageSquareWarning,
  ShieldCheck,
  TriangleAlert,
} from 'lucide-react';
import { currentAppVersion } from '#core/app-version.ts';
import { platform } from '#platform/platform.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { Card } from '#ui/controls/card.tsx';
import type { Icon } from '#ui/controls/icon.ts';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { Text } from '#ui/controls/text.tsx';
import { privacyPolicyUrl, termsOfUseUrl } from '#ui/external-pages/legal-pages.ts';
import { openExternalPage } from '#ui/external-pages/open-external-page.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { TelemetryRow } from './telemetry-row.tsx';
import { UpdateSection } from './update-section.tsx';
import styles from './version-settings-screen.module.css';

export function VersionSettingsScreen() {
  const { t } = useTranslation('settings');
  const { websiteUrl, issuesUrl, telemetryUrl } = platform().build;
  const legal = [
    telemetryUrl && <TelemetryRow key="telemetry" />,
    linkRow(ShieldCheck, t('version.privacyPolicy'), privacyPolicyUrl()),
    linkRow(FileText, t('version.termsOfUse'), termsOfUseUrl()),
  ].filter(Boolean);
  return (
    <SettingsPage title={t('rows.about')}>
      <Identity />
      <UpdateSection />
      {legal.length > 0 && (
        <section>
          <SectionHeader title={t('version.privacy')} />
          <RowGroup density="compact">{legal}</RowGroup>
        </section>
      )}
      <section>
        <SectionHeader title={t('version.support')} />
        <RowGroup density="compact">
          {linkRow(Globe, t('version.website'), websiteUrl)}
          {linkRow(BookOpen, t('version.documentation'), websiteUrl && new URL('/docs/', websiteUrl).href)}
          {linkRow(
            MessageSquareWarning,
            t('version.reportIssue'),
            issuesUrl,
            t('version.reportIssueSubtitle'),
          )}
          <SettingsRow
            icon={TriangleAlert}
            density="compact"
            title={t('diagnostics.title')}
            subtitle={t('diagnostics.subtitle')}
            onPress={() => navigation.push('/diagnostics')}
          />
        </RowGroup>
      </section>
    </SettingsPage>
  );
}

function Identity() {
  const { t } = useTranslation('settings');
  const { buildNumber } = platform().build;
  return (
    <Card className={styles.identity}>
      <img src="/icon.svg" alt={t('version.iconLabel')} className={styles.icon} />
      <Text as="h2" className={styles.name}>
        Velmora
      </Text>
      <Text className={styles.subtitle}>{t('version.subtitle')}</Text>
      <div className={styles.facts}>
        <StatusPill tone="info" label={`v${currentAppVersion()}`} />
        <StatusPill
          label={buildNumber ? t('version.build', { build: buildNumber }) : t('version.buildUnavailable')}
        />
      </div>
    </Card>
  );
}

/** Null where the build has no such address. */
function linkRow(icon: Icon, title: string, address: string | null, subtitle = address ?? '') {
  if (!address) return null;
  return (
    <SettingsRow
      key={title}
      icon={icon}
      density="compact"
      title={title}
      subtitle={subtitle.replace(/^https?:\/\/|\/$/g, '')}
      trailingIcon={ExternalLink}
      onPress={() => openExternalPage(address).catch((error) => showOperationError(title, error))}
    />
  );
}
