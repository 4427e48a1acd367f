import { KeyRound, Laptop, LockKeyhole } from 'lucide-react';
import type { Credential } from '#core/credentials/credential-records.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { Icon } from '#ui/controls/icon.ts';

/** Keys and agents of a computer: they come here through sync and open no connection. */
export const isDesktopOnly = ({ authType }: Credential): boolean =>
  authType === 'localKey' || authType === 'sshAgent';

const credentialType = ({ authType }: Credential): string => i18n.t(`credentials:types.${authType}`);

export function credentialIcon(credential: Credential): Icon {
  if (isDesktopOnly(credential)) return Laptop;
  return credential.authType === 'password' ? LockKeyhole : KeyRound;
}

/** User name, type and whether it can be used. */
export function credentialDetail(credential: Credential): string {
  const parts = [credential.username || i18n.t('credentials:values.noUsername'), credentialType(credential)];
  if (isDesktopOnly(credential)) parts.push(i18n.t('credentials:values.mobileUnavailable'));
  return parts.join(' · ');
}

/** By name, user name, type, or as unavailable; an empty text finds all. */
export function findCredentials(credentials: readonly Credential[], text: string): readonly Credential[] {
  const wanted = text.trim().toLowerCase();
  if (!wanted) return credentials;
  return credentials.filter((credential) =>
    [
      credential.name,
      credential.username ?? '',
      credentialType(credential),
      isDesktopOnly(credential) ? i18n.t('credentials:values.mobileUnavailable') : '',
    ].some((part) => part.toLowerCase().includes(wanted)),
  );
}
