import { useCloudSyncStatus } from '#sync/screens/use-cloud-sync-status.ts';
import { MoreScreen } from '#ui/more/more-screen.tsx';

export default function More() {
  return <MoreScreen isSyncWaiting={useCloudSyncStatus().conflict} />;
}
