import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import type { Path } from '#ui/navigation/paths.ts';

export interface Entry {
  path: Path;
  title: TextKey;
  icon: Icon;
  color: string;
}

interface EntryGroupProps {
  entries: readonly Entry[];
  value?: string;
  /** What is to be said of a screen before it opens. */
  subtitles?: { [Screen in Path]?: string | undefined };
}

/** Leads to other screens. */
export const EntryGroup = ({ entries, value, subtitles }: EntryGroupProps) => (
  <RowGroup density="compact">
    {entries.map(({ path, title, icon, color }) => (
      <SettingsRow
        key={path}
        icon={icon}
        iconColor="#ffffff"
        iconBackgroundColor={color}
        density="compact"
        title={i18n.t(title)}
        subtitle={subtitles?.[path]}
        value={value}
        onPress={() => navigation.push(path)}
      />
    ))}
  </RowGroup>
);
