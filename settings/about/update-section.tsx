/*
 * Lets the user pick an update channel, check it for a release and install what was found. The
 * state of the update lives in useAndroidUpdate; this component adds only whether the dialog is
 * open. A found release gets its own row, and pressing that opens the dialog, whose confirmation
 * starts the download or installation. Both the check and the found row are held back while an
 * installation runs.
 */
import { Download, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { AndroidRelease } from '#core/updates/check-for-update.ts';
import type { UpdateChannel } from '#core/updates/update-channel.host.ts';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { AndroidUpdateDialog } from './android-update-dialog.tsx';
import { useAndroidUpdate } from './use-android-update.ts';

/** Only in a build that updates itself. */
export function UpdateSection() {
  const { t } = useTranslation('settings');
  const update = useAndroidUpdate();
  const { isSupported, channel, isChecking, found, phase, install } = update;
  // Kept apart from the phase, as the dialog is already open before anything runs.
  const [isAsking, setIsAsking] = useState(false);
  // Stands below the hooks, since React needs them to run in the same order on each render.
  if (!isSupported) return null;

  // All of its notes stand in the dialog.
  const describe = ({ mandatory, channel: from, version, releaseNotes }: AndroidRelease) =>
    [
      mandatory && t('version.mandatory'),
      `${from === 'beta' ? `${t('version.channels.beta')} ` : ''}${t('version.available', { version })}`,
      releaseNotes.trim().replace(/^(.{80}).+/s, '$1…'),
    ]
      .filter(Boolean)
      .join(' · ');
  // The found row's subtitle cuts the notes after 80 characters: 100 become the first 80 and an
  // ellipsis, while exactly 80 stay whole. Line breaks count as characters too.
  return (
    <section>
      <SectionHeader title={t('version.update')} />
      <RowGroup density="compact">
        <SegmentedSettingRow<UpdateChannel>
          label={t('version.channel')}
          value={channel}
          options={[
            { value: 'stable', label: t('version.channels.stable') },
            { value: 'beta', label: t('version.channels.beta') },
          ]}
          onChange={update.selectChannel}
        />
        <SettingsRow
          icon={RefreshCw}
          density="compact"
          title={t('version.check')}
          subtitle={t(channel === 'stable' ? 'version.checkSubtitleStable' : 'version.checkSubtitleBeta')}
          showChevron={false}
          busy={isChecking}
          disabled={phase !== null}
          onPress={update.check}
        />
        {found && (
          <SettingsRow
            icon={Download}
            density="compact"
            title={found.release.name}
            subtitle={describe(found.release)}
            value={t(found.prepared ? 'version.install' : 'version.download')}
            showChevron={false}
            busy={phase !== null}
            onPress={() => setIsAsking(true)}
          />
        )}
      </RowGroup>
      {found && (
        <AndroidUpdateDialog
          visible={isAsking}
          release={found.release}
          isPrepared={found.prepared !== null}
          phase={phase}
          progress={update.progress}
          onClose={() => setIsAsking(false)}
          onConfirm={async () => {
            // The hook's install reports its own errors instead of throwing, so the dialog closes
            // after a failure or a cancel as well. The row stays, and offers to install if the
            // package was already prepared.
            await install(found);
            setIsAsking(false);
          }}
          onCancelDownload={update.cancel}
        />
      )}
    </section>
  );
}
