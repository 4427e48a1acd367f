/*
 * Lets the user choose between a direct connection, a proxy and a route over jump hosts, and shows
 * the settings that go with the choice. The value belongs to the parent: each edit is merged into
 * it and sent up at once, while `onSave` is called only when no problem is found. The one thing
 * kept here is whether saving was tried, which decides when a missing choice is complained about.
 */
import { i18n } from '#core/localization/i18n.ts';
import type { ListedNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { CompactSegmentedControl } from '#ui/controls/compact-segmented-control.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { HostFormOptionGroup } from '#ui/form/host-form-option-group.tsx';
import { NoteBox } from '#ui/form/note-box.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { HostConnectionDraft } from './host-form-draft.ts';
import { findRouteProblem } from './host-input.ts';
import { JumpHostSettings } from './jump-host-settings.tsx';
import { ProxyChoice } from './proxy-choice.tsx';
import type { JumpHosts } from './use-jump-hosts.ts';

interface HostConnectionSettingsSheetProps {
  visible: boolean;
  value: HostConnectionDraft;
  proxies: readonly ListedNetworkProxy[];
  jumpHosts: JumpHosts;
  onChange: (value: HostConnectionDraft) => void;
  onManageProxies: () => void;
  onSave: () => void;
  onClose: () => void;
}

/** How a host is reached: directly, through a proxy, or over other hosts. */
export function HostConnectionSettingsSheet({
  visible,
  value,
  proxies,
  jumpHosts,
  onChange,
  onManageProxies,
  onSave,
  onClose,
}: HostConnectionSettingsSheetProps) {
  const { t } = useTranslation('hosts');
  const { t: proxyText } = useTranslation('networkProxies');
  const { connectMode, proxyId, jumpHostIds } = value;
  // Must stay below the constants above, which the hoisted function reads.
  const problem = findProblem();
  // Tells "nothing chosen yet" from "the chosen one is gone"; the second is reported at once. For
  // a direct connection the result does not matter, as there is no problem to show.
  const isUnchosen = connectMode === 'proxy' ? proxyId === '' : jumpHostIds.length === 0;
  const [wasTried, setWasTried] = useFreshState(visible, false);
  const change = (changes: Partial<HostConnectionDraft>) => {
    // Another choice starts afresh: after a failed try with an empty route, switching to an empty
    // proxy choice shows no complaint until the next try.
    setWasTried(false);
    // Merging keeps the choices of the other modes, so going from jump to proxy and back finds the
    // route again. `connectionInput` drops what does not fit the mode when the host is saved.
    onChange({ ...value, ...changes });
  };

  // In jump mode saving waits for the hosts, because `findRouteProblem` reports nothing while the
  // allowed ids are missing and an unchecked route would pass. With a known problem the button
  // still works, but it only marks the try and so brings the message out.
  return (
    <DoneSheet
      visible={visible}
      title={t('form.picker.connection')}
      canSave={connectMode !== 'jump' || jumpHosts.hosts !== null}
      onSave={problem ? () => setWasTried(true) : onSave}
      onClose={onClose}
      scrollable={false}
    >
      <PageScroll contentContainerStyle={{ gap: 20, maxWidth: 672, paddingInline: 16, paddingTop: 18 }}>
        <HostFormOptionGroup label={t('form.connection')}>
          <CompactSegmentedControl
            accessibilityLabel={t('form.connection')}
            fullWidth
            value={connectMode}
            onChange={(mode) => change({ connectMode: mode })}
            options={[
              { value: 'direct', label: t('form.modes.direct') },
              { value: 'jump', label: t('form.modes.jump') },
              { value: 'proxy', label: t('form.modes.proxy') },
            ]}
          />
          {/* Nobody has to have chosen yet who has only looked at the choices. */}
          <FormMessage message={isUnchosen && !wasTried && !jumpHosts.error ? null : problem} />
        </HostFormOptionGroup>
        {connectMode === 'direct' && <NoteBox>{t('form.directDescription')}</NoteBox>}
        {connectMode === 'proxy' && (
          <ProxyChoice
            proxies={proxies}
            proxyId={proxyId}
            onChange={(id) => change({ proxyId: id })}
            onManage={onManageProxies}
          />
        )}
        {connectMode === 'jump' && (
          <JumpHostSettings
            jumpHosts={jumpHosts}
            route={jumpHostIds}
            onChange={(route) => change({ jumpHostIds: route })}
          />
        )}
      </PageScroll>
    </DoneSheet>
  );

  function findProblem(): string | null {
    if (connectMode === 'proxy') {
      // Covers both an empty id and one whose proxy is no longer listed.
      return proxies.some(({ id }) => id === proxyId) ? null : proxyText('required');
    }
    if (connectMode === 'direct') return null;
    const routeProblem = findRouteProblem(jumpHostIds, jumpHosts);
    // A failure to load comes before a problem of the route, which can't be judged without the
    // list. The route problem is a key with its namespace in front, hence `i18n.t` and not the `t`
    // of this component.
    return jumpHosts.error ?? (routeProblem && i18n.t(routeProblem));
  }
}
