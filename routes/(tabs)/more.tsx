import { useSyncTrouble } from '#sync/screens/use-sync-trouble.ts';
import { MoreScreen } from '#ui/more/more-screen.tsx';

export default function More() {
  return <MoreScreen syncTrouble={useSyncTrouble()} />;
}
