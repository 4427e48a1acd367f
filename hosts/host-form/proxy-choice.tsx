/*
 * Draws the network proxies to choose from and marks the chosen one. The caller holds the choice:
 * a press only reports the id of its row. With no proxies a note takes the place of the rows, and
 * the manage button is there in both cases.
 */
import type { ListedNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { Button } from '#ui/controls/button.tsx';
import { FormRows } from '#ui/form/host-form-card.tsx';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import { NoteBox } from '#ui/form/note-box.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

interface ProxyChoiceProps {
  /**
   * A row's detail joins three fields: type 'http', address 'gate' and port 8080 read 'HTTP ·
   * gate:8080'.
   */
  proxies: readonly ListedNetworkProxy[];
  /**
   * An id that is not among the proxies marks no row.
   */
  proxyId: string;
  onChange: (proxyId: string) => void;
  onManage: () => void;
}

export function ProxyChoice({ proxies, proxyId, onChange, onManage }: ProxyChoiceProps) {
  const { t } = useTranslation('networkProxies');
  const { t: common } = useTranslation('common');
  return (
    <>
      {proxies.length > 0 ? (
        <FormRows>
          {proxies.map(({ id, name, type, address, port }) => (
            <HostFormPickerOptionRow
              key={id}
              label={name}
              detail={`${type.toUpperCase()} · ${address}:${port}`}
              selected={id === proxyId}
              onPress={() => onChange(id)}
            />
          ))}
        </FormRows>
      ) : (
        <NoteBox>{t('empty')}</NoteBox>
      )}
      <Button variant="secondary" label={common('actions.manage')} onClick={onManage} />
    </>
  );
}
