import { Globe } from 'lucide-react';
import { useState } from 'react';
import type { SyncChannel, SyncRegionRoute } from '#sync/access/sync-region.ts';
import type { SyncRegionSelection } from '#sync/engine/configuration.ts';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { PickerSheet } from '#ui/library/picker-sheet.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';

interface SyncRegionFieldProps {
  route: SyncRegionRoute | null;
  /** Null: the region that the account uses. */
  chosen: SyncRegionSelection | null;
  onChange: (chosen: SyncRegionSelection) => void;
}

/** Where the official service shall keep the data. Nothing moves before the configuration is saved. */
export function SyncRegionField({ route, chosen, onChange }: SyncRegionFieldProps) {
  const { t } = useTranslation('sync');
  const [isOpen, setIsOpen] = useState(false);
  const current = chosen?.channel ?? route?.channel;
  return (
    <>
      <SelectionFieldRow
        label={t('region.title')}
        value={regionName(route, current) ?? t('region.loading')}
        disabled={!route}
        onPress={() => setIsOpen(true)}
      />
      <PickerSheet visible={isOpen} title={t('region.title')} search={null} onClose={() => setIsOpen(false)}>
        <RowGroup>
          {(route?.channels ?? []).map(({ id, name, enabled }) => (
            <SettingsRow
              key={id}
              icon={Globe}
              iconColor="var(--accent-text)"
              title={name}
              subtitle={enabled ? undefined : t('region.disabled')}
              value={id === current ? '✓' : undefined}
              showChevron={false}
              disabled={!enabled}
              onPress={() => {
                onChange({
                  channel: id as SyncChannel,
                  generation: route?.generation ?? 0,
                  confirmed: false,
                });
                setIsOpen(false);
              }}
            />
          ))}
        </RowGroup>
      </PickerSheet>
    </>
  );
}

export const regionName = (route: SyncRegionRoute | null, channel = route?.channel): string | undefined =>
  route?.channels?.find(({ id }) => id === channel)?.name;
