import { useCallback, useEffect, useState } from 'react';
import type { OfficialAccount } from '#core/account/official-account-record.ts';
import { getOfficialAccount, subscribeOfficialAccountChanges } from '#core/account/official-account-store.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';

/** Null while signed out. Kept current, whoever signs in or out. */
export function useOfficialAccount(): OfficialAccount | null {
  const [account, setAccount] = useState<OfficialAccount | null>(null);
  const load = useCallback(() => {
    getOfficialAccount().then(setAccount, (error) => console.error('[More] Failed to load account', error));
  }, []);
  useFocusEffect(load);
  useEffect(() => subscribeOfficialAccountChanges(load), [load]);
  return account;
}
