import type { LinkedHost } from '#platform/link/connect-to-host.ts';
import { TransferNews } from '#sftp/transfers/transfer-news.tsx';
import { CloudSyncRuntime } from '#sync/cloud-sync-runtime.tsx';
import { EditConflictQuestion } from '#sync/edit-conflict/edit-conflict-question.tsx';
import { NetworkProxyUpgradeNotice } from '#sync/proxy-notice/network-proxy-upgrade-notice.tsx';
import { AlertDialog } from '#ui/controls/alert-dialog.tsx';
import { AppToastProvider } from '#ui/controls/toast.tsx';
import { DirectoryPicker } from '#ui/directory-picker/directory-picker.tsx';
import { AppI18nProvider } from '#ui/language/app-i18n-provider.tsx';
import { LinkNotice } from '#ui/layout/link-notice.tsx';
import { LinkContext } from '#ui/layout/link-state.ts';
import { ScreenStack } from '#ui/navigation/screen-stack.tsx';
import { StorageMigrationNotice } from '#ui/notices/storage-migration-notice.tsx';
import { AppThemeProvider } from '#ui/theme/app-theme.tsx';
import { TabsLayout } from './(tabs)/_layout.tsx';

/** What surrounds every screen. */
export function RootLayout({ link }: { link: LinkedHost }) {
  return (
    <LinkContext value={link}>
      <AppI18nProvider>
        <AppThemeProvider>
          <AppToastProvider>
            <ScreenStack>
              <TabsLayout />
            </ScreenStack>
            <StorageMigrationNotice />
            <NetworkProxyUpgradeNotice />
            <DirectoryPicker />
            <EditConflictQuestion />
            <AlertDialog />
            <LinkNotice />
            <CloudSyncRuntime />
            <TransferNews />
          </AppToastProvider>
        </AppThemeProvider>
      </AppI18nProvider>
    </LinkContext>
  );
}
