/*
 * Shows a button that opens the form or list where the record behind a failure is edited, or
 * nothing when the place has no id.
 */
import { KeyRound, Pencil } from 'lucide-react';
import type { FailurePlace } from '#contract/failure.ts';
import { Button } from '#ui/controls/button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

/** Leads to the record in which a failure can be put right. */
export function RecordButton({ place }: { place: FailurePlace }) {
  const { t } = useTranslation('credentials');
  const { t: hostText } = useTranslation('hosts');
  const { kind, id, name } = place;
  if (!id) return null;
  // Just host and key have labels of their own. Other kinds, such as proxy or password, find
  // undefined here and get the general edit label with the name.
  const label = { host: hostText('actions.edit'), key: t('actions.copyPublicKeyShort') }[kind as string];
  return (
    <Button
      variant="ghost"
      icon={kind === 'key' ? KeyRound : Pencil}
      label={label ?? t('actions.edit', { name })}
      onClick={() => openRecord(kind, id)}
    />
  );
}

function openRecord(kind: FailurePlace['kind'], id: string): void {
  // Proxies have no form route: their list opens the sheet for this id. Keys and passwords share
  // the credential form.
  if (kind === 'proxy') navigation.push('/network-proxies', { proxyId: id });
  else if (kind === 'key' || kind === 'password') navigation.push('/credential-form', { credentialId: id });
  else navigation.push('/host-form', { hostId: id });
}
