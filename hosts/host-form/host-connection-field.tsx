/*
 * Shows a one-line summary of the saved connection and lets the user edit a copy of it in a sheet.
 * Pressing the row copies the value, the sheet changes the copy, and saving hands it to the
 * parent; closing leaves the parent's value as it was. The detour to the proxies page closes the
 * sheet but keeps the copy, and two refs remember that the user is away and which proxies he knew.
 */
import { useEffect, useRef, useState } from 'react';
import type { ListedNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import { HostConnectionSettingsSheet } from './host-connection-settings-sheet.tsx';
import type { HostConnectionDraft } from './host-form-draft.ts';
import { findRouteProblem } from './host-input.ts';
import type { useJumpHosts } from './use-jump-hosts.ts';

interface HostConnectionFieldProps {
  value: HostConnectionDraft;
  proxies: readonly ListedNetworkProxy[];
  jumpHosts: ReturnType<typeof useJumpHosts>;
  onChange: (value: HostConnectionDraft) => void;
}

/** Tells how the host is reached, and opens the sheet that changes it. */
export function HostConnectionField({ value, proxies, jumpHosts, onChange }: HostConnectionFieldProps) {
  const { t } = useTranslation('hosts');
  const { t: common } = useTranslation('common');
  const { t: proxyText } = useTranslation('networkProxies');
  const [isOpen, setIsOpen] = useState(false);
  const [edited, setEdited] = useState(value);
  const isAway = useRef(false);
  // Back from the proxies the user finds the sheet as he left it.
  useFocusEffect(() => {
    if (isAway.current) setIsOpen(true);
    // Cleared after use, so that a later return from some other page does not open the sheet.
    isAway.current = false;
  });
  /** Those that he knew when he went there, until what he has made there is chosen. */
  const knownProxies = useRef<readonly ListedNetworkProxy[] | null>(null);
  useEffect(() => {
    // Finds the first proxy that was not there before: with p1 known and p1, p2 listed now, it is
    // p2. While `knownProxies` is null the optional call gives undefined, so nothing is picked.
    const made = proxies.find(({ id }) => knownProxies.current?.every((known) => known.id !== id));
    if (!made) return;
    knownProxies.current = null;
    setEdited((last) => ({ ...last, proxyId: made.id }));
  }, [proxies]);

  return (
    <>
      <SelectionFieldRow
        label={t('form.connection')}
        value={summary()}
        onPress={() => {
          jumpHosts.load();
          // A new round of editing must not pick up a proxy made after an earlier visit.
          knownProxies.current = null;
          // Just these three are copied, because the parent may pass an object with more in it, as
          // the form does with its whole draft. Saving that would write the other fields back as
          // they were when the sheet was opened.
          const { connectMode, proxyId, jumpHostIds } = value;
          setEdited({ connectMode, proxyId, jumpHostIds });
          setIsOpen(true);
        }}
      />
      <HostConnectionSettingsSheet
        visible={isOpen}
        value={edited}
        proxies={proxies}
        jumpHosts={jumpHosts}
        onChange={setEdited}
        onManageProxies={() => {
          // Set before leaving, since the focus effect reads it on the way back.
          isAway.current = true;
          knownProxies.current = proxies;
          setIsOpen(false);
          navigation.push('/network-proxies');
        }}
        onSave={() => {
          onChange(edited);
          setIsOpen(false);
        }}
        onClose={() => setIsOpen(false)}
      />
    </>
  );

  function summary(): string {
    const { connectMode, proxyId, jumpHostIds } = value;
    if (connectMode === 'direct') return t('form.connectionSummary.direct');
    if (connectMode === 'jump') {
      const { length: count } = jumpHostIds;
      // An empty route is a problem for `findRouteProblem` too, so the count is checked first to
      // let it read as "not selected" rather than unavailable.
      if (count > 0 && findRouteProblem(jumpHostIds, jumpHosts)) {
        return `${t('form.connectionSummary.jump')} · ${t('form.unavailableJumpHost')}`;
      }
      const hosts =
        count > 0 ? common('counts.host', { count }) : t('form.connectionSummary.notSelectedHost');
      return `${t('form.connectionSummary.jump')} · ${hosts}`;
    }
    const proxy = proxies.find(({ id }) => id === proxyId);
    // With an id that matches no listed proxy, the title is followed by "not configured".
    const kind = proxyId ? proxyText('title') : t('form.connectionSummary.proxy');
    return `${kind} · ${proxy?.name ?? t('form.connectionSummary.notConfigured')}`;
  }
}
