/*
 * Holds the state of an Android update from the choice of channel to the installation. A check
 * fills in the found release, and install takes it through the phases, keeping the prepared
 * package for another try. Changing the channel discards what was found. The phase is null
 * whenever no installation runs, which the screen relies on to enable its controls.
 */
import { useRef, useState } from 'react';
import { currentAppVersion } from '#core/app-version.ts';
import type { AndroidUpdateProgress, PreparedAndroidUpdate } from '#core/updates/android-updater.ts';
import {
  type AndroidRelease,
  checkAndroidUpdate,
  isDirectDistributionUpdateSupported,
} from '#core/updates/check-for-update.ts';
import {
  getAndroidVersionSettings,
  saveAndroidVersionSettings,
  type UpdateChannel,
} from '#core/updates/update-channel.host.ts';
import { showMessage } from '#ui/alerts/show-message.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { askBeforeLeaving } from '#ui/navigation/ask-before-leaving.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';

export type AndroidUpdatePhase = 'downloading' | 'verifying' | 'installing';

interface Found {
  release: AndroidRelease;
  /** Once it is downloaded and verified; it outlives a failed installation. */
  prepared: PreparedAndroidUpdate | null;
}

const nothing: AndroidUpdateProgress = { fraction: 0, bytesWritten: 0, totalBytes: 0 };

export function useAndroidUpdate() {
  const { t } = useTranslation('settings');
  const [isSupported, setIsSupported] = useState(false);
  const [channel, setChannel] = useState<UpdateChannel>('stable');
  const { running, run } = useRunning();
  const [found, setFound] = useState<Found | null>(null);
  const [phase, setPhase] = useState<AndroidUpdatePhase | null>(null);
  const [progress, setProgress] = useState(nothing);
  const cancelling = useRef<AbortController>(null);
  /** A check of a channel that was left meanwhile has nothing to tell. */
  const shownChannel = useRef(channel);
  // The ref changes at once, whereas a running check still sees the channel of the render that it
  // started in.
  const show = (next: UpdateChannel) => {
    shownChannel.current = next;
    setChannel(next);
  };

  useFocusEffect(() => {
    getAndroidVersionSettings().then((settings) => show(settings.channel), console.warn);
    // If this fails, isSupported keeps its value, which is false at first.
    isDirectDistributionUpdateSupported().then(setIsSupported, (error) =>
      console.warn('[Version] Failed to detect Android distribution', error),
    );
  });

  const selectChannel = async (next: UpdateChannel) => {
    // Shown before it is saved, so the control reacts at once; the found release belonged to the
    // other channel.
    show(next);
    setFound(null);
    try {
      await saveAndroidVersionSettings({ channel: next });
    } catch (error) {
      // This closure still holds the channel from before the choice.
      show(channel);
      void showOperationError(t('version.alerts.channelSaveFailed'), error);
    }
  };

  const check = () =>
    run('check', t('version.alerts.checkFailed'), async () => {
      const release = await checkAndroidUpdate(channel);
      // A check begun on stable ends here if the user has picked beta meanwhile: the ref says
      // beta, the closure stable.
      if (shownChannel.current !== channel) return;
      // Without a release this stores null and so clears an earlier find.
      setFound(release && { release, prepared: null });
      if (release) return;
      const description = t('version.currentVersion', { version: currentAppVersion() });
      toast.success(t('version.upToDate'), { description });
    });

  const install = async ({ release, prepared }: Found) => {
    setPhase('downloading');
    // The total is known from the release, so the size shows before the first progress arrives.
    setProgress({ ...nothing, totalBytes: release.apk.size });
    // An aborted controller can't be used again, so each run gets a new one.
    cancelling.current = new AbortController();
    const { signal } = cancelling.current;
    const stopAsking = askBeforeLeaving();
    try {
      const updater = await import('#core/updates/android-updater.ts');
      const options = { onPhase: setPhase, onProgress: setProgress, signal };
      const ready = prepared ?? (await updater.prepareAndroidUpdate(release, options));
      // Kept before installing, so that a missing permission or a failed installation doesn't cost
      // a second download.
      setFound({ release, prepared: ready });
      setPhase('installing');
      if ((await updater.installPreparedAndroidUpdate(ready)) === 'permission-required') {
        void showMessage(
          t('version.alerts.installPermissionTitle'),
          t('version.alerts.installPermissionDescription'),
        );
      }
    } catch (error) {
      // The user's own cancel is no error to show.
      if (!signal.aborted) void showOperationError(t('version.alerts.installFailed'), error);
    } finally {
      // Runs after success, failure and cancel alike; otherwise the question on leaving would stay
      // and the dialog couldn't be closed.
      stopAsking();
      setPhase(null);
    }
  };

  return {
    ...{ isSupported, channel, isChecking: running !== null, found, phase, progress },
    ...{ selectChannel, check, install },
    cancel: () => cancelling.current?.abort(),
  };
}
