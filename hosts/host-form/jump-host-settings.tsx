/*
 * Lets the user build an ordered route of jump hosts: the chosen hops above, the hosts that can
 * still be added below. The caller owns the route; adding, moving and removing each build a new
 * array for onChange, and the next render shows it. Only the search text is kept here.
 */
import { Plus } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { hostConnectionLabel } from '#hosts/host-list/host-target.ts';
import { createHostSearch } from '#hosts/host-search.ts';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import { FormRows } from '#ui/form/host-form-card.tsx';
import { HostFormOptionGroup } from '#ui/form/host-form-option-group.tsx';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import { NoteBox } from '#ui/form/note-box.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { JumpHostRouteRow } from './jump-host-route-row.tsx';
import styles from './jump-host-settings.module.css';
import { moveJumpHostId } from './jump-route.ts';
import type { JumpHosts } from './use-jump-hosts.ts';

interface JumpHostSettingsProps {
  jumpHosts: JumpHosts;
  /** The first hop first. */
  route: readonly string[];
  onChange: (route: string[]) => void;
}

/** More than these are searched. */
const shortList = 6;

/** The hosts on the way, and those that could stand there too. */
export function JumpHostSettings({ jumpHosts, route, onChange }: JumpHostSettingsProps) {
  const { t } = useTranslation('hosts');
  const [query, setQuery] = useState('');
  const { hosts, circularIds } = jumpHosts;
  const byId = useMemo(() => new Map(hosts?.map((host) => [host.id, host])), [hosts]);
  // Hosts already in the route are left out, so this list can't add an id twice. The hops rely on
  // that: the id is their key, and removing filters out every entry with that id.
  const available = useMemo(
    () => search(hosts ?? [], query).filter(({ id }) => !route.includes(id)),
    [hosts, route, query],
  );
  // Must stand after the hooks above, as React needs the same hooks on each render. After a failed
  // load nothing is drawn here; the message stays in jumpHosts.error for the caller.
  if (!hosts) return jumpHosts.error ? null : <PageLoadingState />;

  // A circular host stays in the list with the reason as its detail, but can't be pressed. One
  // that is already in the route shows the same reason there.
  const detail = (host: HostSummary) =>
    circularIds.has(host.id) ? t('form.validation.circularJumpHost') : hostConnectionLabel(host);
  // Six available hosts show no search field, seven do. A typed query keeps it in place; otherwise
  // a search that narrows the list to six or fewer would take the field away while the user types.
  const isSearched = query !== '' || available.length > shortList;

  return (
    <>
      <HostFormOptionGroup label={t('form.selectedJumpHosts')} required>
        {route.length === 0 && <NoteBox>{t('form.emptyJumpHostRoute')}</NoteBox>}
        {route.length > 0 && <FormRows>{route.map(hop)}</FormRows>}
      </HostFormOptionGroup>
      {isSearched && (
        <SearchField value={query} onChangeText={setQuery} placeholder={t('form.picker.jumpHost')} />
      )}
      {available.length > 0 ? (
        <div className={styles.available}>
          <SectionList
            keyOf={({ id }) => id}
            sections={[{ id: 'available', title: t('form.availableJumpHosts'), items: available }]}
          >
            {(host) => (
              <HostFormPickerOptionRow
                label={host.name}
                detail={detail(host)}
                disabled={circularIds.has(host.id)}
                accessory={!circularIds.has(host.id) && <Plus size={18} className={styles.plus} />}
                onPress={() => onChange([...route, host.id])}
              />
            )}
          </SectionList>
        </div>
      ) : (
        <HostFormOptionGroup label={t('form.availableJumpHosts')}>
          <NoteBox>{t(query ? 'empty.localSearchTitle' : 'form.noAvailableJumpHosts')}</NoteBox>
        </HostFormOptionGroup>
      )}
    </>
  );

  // Hoisted, so the markup above can use it. An id without a loaded host still gets a row, with
  // the id in its detail, so that the user can see and remove it. Positions count from 1 but
  // moveJumpHostId takes the index: the second hop has position 2 and index 1.
  function hop(id: string, index: number) {
    const host = byId.get(id);
    return (
      <JumpHostRouteRow
        key={id}
        position={index + 1}
        label={host?.name ?? t('form.unavailableJumpHost')}
        detail={host ? detail(host) : t('form.unavailableJumpHostDescription', { id })}
        isLast={index === route.length - 1}
        onMove={(step) => onChange(moveJumpHostId(route, index, step))}
        onRemove={() => onChange(route.filter((each) => each !== id))}
      />
    );
  }
}

/**
 * Made once for the module, so it stays the same between renders and the memo above need not
 * depend on it.
 */
const search = createHostSearch(({ name, customId, address, username }: HostSummary) => [
  name,
  customId,
  address,
  username,
]);
