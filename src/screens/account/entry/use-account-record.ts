import { useEffect, useState } from 'react';
import { type AccountRecord, readAccount } from '@/account/vault/account-record';
import { hasSameMembers } from '@/basics/same-members';
import { watchAccountChanges } from '@/model/contacts/account-listeners';

/** The account of the signed-in profile; "unread" until the device has answered, so that nothing else is shown meanwhile. */
export function useAccountRecord(mode: string | undefined, signedOut: boolean): AccountRecord | 'unread' | undefined {
  const [account, setAccount] = useState<AccountRecord | 'unread' | undefined>(signedOut ? undefined : 'unread');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another mode, perhaps another account
  useEffect(() => {
    let latest = 0;
    const read = async () => {
      const own = ++latest;
      // An account that can't be read can't be shown either: the way in stays open.
      const found = await readAccount().catch(() => undefined);
      if (own === latest) setAccount(known => (hasSameMembers(known, found) ? known : found));
    };
    void read();
    const stopWatching = watchAccountChanges(() => void read());
    return () => {
      latest = -1;
      stopWatching();
    };
  }, [mode]);
  return account;
}
