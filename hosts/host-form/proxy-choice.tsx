import { Fragment } from 'react';
import type { ListedNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { Button } from '#ui/controls/button.tsx';
import { FormCard, FormCardDivider } from '#ui/form/form-card.tsx';
import { NoteBox } from '#ui/form/note-box.tsx';
import { OptionRow } from '#ui/form/option-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

interface ProxyChoiceProps {
  proxies: readonly ListedNetworkProxy[];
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
        <FormCard>
          {proxies.map(({ id, name, type, address, port }, index) => (
            <Fragment key={id}>
              {index > 0 && <FormCardDivider />}
              <OptionRow
                label={name}
                detail={`${type.toUpperCase()} · ${address}:${port}`}
                selected={id === proxyId}
                onPress={() => onChange(id)}
              />
            </Fragment>
          ))}
        </FormCard>
      ) : (
        <NoteBox>{t('empty')}</NoteBox>
      )}
      <Button variant="secondary" label={common('actions.manage')} onClick={onManage} />
    </>
  );
}
