import { currentAppVersion } from '#core/app-version.ts';
import { getSyncDiagnosticText } from '#core/cloud-sync/sync-diagnostics.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { toast } from '#ui/controls/toast.tsx';

/** With all that whoever helps the user wants to know first. */
export async function copySyncError(message: string): Promise<void> {
  const { build, device, clipboard } = platform();
  const parts = [
    message,
    `App: ${currentAppVersion()} (${build.buildNumber || 'unknown'})`,
    `Platform: android ${device.apiLevel}`,
    getSyncDiagnosticText(),
  ];
  try {
    await clipboard.write(parts.filter(Boolean).join('\n\n'));
    toast.success(i18n.t('sync:settings.errorCopied'));
  } catch (error) {
    toast.error(i18n.t('sync:settings.copyErrorFailed'), { description: translateError(error) });
  }
}
