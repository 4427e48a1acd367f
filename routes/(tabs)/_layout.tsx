import { useSyncTrouble } from '#sync/screens/use-sync-trouble.ts';
import { AppTabs } from '#ui/navigation/app-tabs.tsx';

export function TabsLayout() {
  const trouble = useSyncTrouble();
  return <AppTabs isSyncWaiting={trouble !== null && trouble !== 'failed'} />;
}
