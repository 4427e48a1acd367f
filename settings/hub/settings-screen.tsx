import {
  Cloud,
  Highlighter,
  Info,
  Monitor,
  Palette,
  Server,
  Settings as SettingsIcon,
  Sparkles,
} from 'lucide-react';
import { currentAppVersion } from '#core/app-version.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import type { Icon } from '#ui/controls/icon.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import type { Path } from '#ui/navigation/paths.ts';
import styles from './settings-screen.module.css';

interface Entry {
  path: Path;
  title: TextKey;
  icon: Icon;
  color: string;
}

const general: Entry[] = [
  {
    path: '/application-settings',
    title: 'settings:rows.application',
    icon: SettingsIcon,
    color: '#64748b',
  },
  { path: '/terminal-settings', title: 'settings:rows.terminal', icon: Monitor, color: '#0f766e' },
  { path: '/appearance', title: 'settings:rows.appearance', icon: Palette, color: '#db2777' },
  { path: '/keyword-highlight', title: 'settings:rows.highlights', icon: Highlighter, color: '#d97706' },
];

const services: Entry[] = [
  { path: '/ai', title: 'settings:rows.ai', icon: Sparkles, color: '#7c3aed' },
  { path: '/sync', title: 'settings:rows.sync', icon: Cloud, color: '#0284c7' },
  { path: '/zorvane', title: 'settings:rows.zorvane', icon: Server, color: '#4f46e5' },
];

const about: Entry = { path: '/about', title: 'settings:rows.about', icon: Info, color: '#1677ff' };

/** Leads to every settings screen. */
export function SettingsScreen() {
  const { t } = useTranslation('settings');
  const { isCompact } = useAdaptiveLayout();
  return (
    <SettingsPage title={t('title')} contentWidth={isCompact ? 'list' : 'wide'}>
      <div className={isCompact ? styles.stacked : styles.sideBySide}>
        <EntryGroup entries={general} />
        <EntryGroup entries={services} />
      </div>
      <EntryGroup entries={[about]} value={`v${currentAppVersion()}`} />
    </SettingsPage>
  );
}

function EntryGroup({ entries, value }: { entries: Entry[]; value?: string }) {
  return (
    <RowGroup density="compact">
      {entries.map(({ path, title, icon, color }) => (
        <SettingsRow
          key={path}
          icon={icon}
          iconColor="#ffffff"
          iconBackgroundColor={color}
          density="compact"
          title={i18n.t(title)}
          value={value}
          onPress={() => navigation.push(path)}
        />
      ))}
    </RowGroup>
  );
}
