import { i18n } from '#core/localization/i18n.ts';
import { shownName } from '#sftp/entries/remote-names.ts';

/** What follows must not stand below hundreds of names. */
const mostNames = 5;

export function nameSome(files: readonly { name: string }[]): string {
  const names = files.slice(0, mostNames).map(({ name }) => shownName(name));
  if (files.length > mostNames) names.push(i18n.t('sftp:transfer.more', { count: files.length - mostNames }));
  return names.join(', ');
}
