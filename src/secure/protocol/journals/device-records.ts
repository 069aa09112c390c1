import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { requireSignedIn } from '@/net/api/access/session';
import type { RecordSources } from './profile-records';

/** The device's own records, for whatever profile is signed in. `changed` is what people read when it is another one. */
export function deviceRecords(changed: string): RecordSources {
  return {
    ledger: socialLetterStorage,
    blobs: attachmentBlobs,
    async identity(owner) {
      requireSignedIn();
      const own = await getIdentity();
      requireSignedIn();
      if (own.publicKey !== owner) throw new Error(changed);
      return own;
    },
    random,
  };
}
