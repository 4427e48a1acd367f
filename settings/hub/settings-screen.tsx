/*
 * Draws the starting page of the settings from fixed lists of entries, each with a path, a title
 * key, an icon and a colour. In a compact layout the general and service groups are stacked,
 * otherwise they stand side by side on a wider page. The group with the app's version closes the
 * page in both cases.
 */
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
import { SettingsPage } from '#settings/settings-page.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { type Entry, EntryGroup } from '#ui/more/entry-group.tsx';
import styles from './settings-screen.module.css';

/**
 * Titles are translation keys, not finished text: the list is built once, when the module loads,
 * where no hook can translate.
 */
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

/**
 * Kept apart from the lists because its group also shows a value, the version.
 */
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
