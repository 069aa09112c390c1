import { useState } from 'react';
import { generateRecoveryKey } from '@/account/vault/recovery-key';

export type RecoveryKey = ReturnType<typeof useRecoveryKey>;

/** The key that brings a new account back without its password, and whether the person has put it in a safe place. */
export function useRecoveryKey() {
  const [value, setValue] = useState('');
  const [isSaved, setSaved] = useState(false);
  const [isExisting, setExisting] = useState(false);
  return {
    value,
    isSaved,
    toggleSaved: () => setSaved(!isSaved),
    /** The account was there already, with this key: the person is signed in. */
    isExisting,
    /** Makes it once: whoever comes here again may have saved it already, and a lost answer must not lead to another one. */
    make(): string {
      const key = value || generateRecoveryKey();
      setValue(key);
      return key;
    },
    /** Takes the key of an account that was there already. */
    replace(key: string): void {
      setValue(key);
      setSaved(false);
      setExisting(true);
    },
  };
}
