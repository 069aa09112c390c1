import { useEffect, useState } from 'react';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { keyValueStore } from '@/platform/key-value-store';

/** With the profile's key behind it. Earlier versions had one date for the whole device. */
const CREATED_KEY = 'roda.backup-created.v1';

async function createdKey(): Promise<string> {
  return `${CREATED_KEY}:${(await nativeProfile.getIdentity()).publicKey}`;
}

async function lastCreated(): Promise<string | null> {
  const dates = await keyValueStore.multiGet([await createdKey(), CREATED_KEY]);
  return dates.find(([, date]) => date !== null)?.[1] ?? null;
}

/** When the profile was saved last, and what notes that it is now. */
export function useLastBackup(hasProfile: boolean): [created: string | null, noteBackup: () => Promise<void>] {
  const [created, setCreated] = useState<string | null>(null);
  useEffect(() => {
    // Whoever has no profile here yet isn't told of any, and needn't have keys.
    if (hasProfile) lastCreated().then(setCreated, () => {});
  }, [hasProfile]);
  const noteBackup = async () => {
    const now = new Date().toISOString();
    await keyValueStore.setItem(await createdKey(), now);
    await keyValueStore.removeItem(CREATED_KEY);
    setCreated(now);
  };
  return [created, noteBackup];
}
