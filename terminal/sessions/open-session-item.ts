import { navigation } from '#ui/navigation/navigation.ts';
import type { SessionItem } from './session-item.ts';

/** A recent host gets its open terminal back, else a new one. */
export function openSessionItem(item: SessionItem): void {
  if (item.kind === 'active') navigation.push('/terminal', { sessionId: item.session.id });
  else if (item.savedHost) navigation.push('/terminal', { hostId: item.savedHost.id });
}
