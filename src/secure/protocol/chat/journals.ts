import { nativeProfile, random } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { createSecureStagedArchive } from '@/secure/lifecycle/staged/archive';
import { createSecureDeliveryFailures } from '../journals/delivery-failures';
import { createSecureProtocolRecoveryArchive } from '../journals/protocol-recovery';
import { createSecureQuarantine } from '../journals/quarantine';
import { identityOf } from './chat-lease';

let profileChanges = 0;
nativeProfile.watch(() => {
  profileChanges++;
});

const sources = {
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: identityOf,
  random,
  generation: () => profileChanges,
};

/** Own messages that will never be delivered. */
export const deliveryFailures = createSecureDeliveryFailures(sources);
/** What the engine tells of messages that were given up or written anew. */
export const recoveryArchive = createSecureProtocolRecoveryArchive(sources);
/** Received messages that no chat may take. */
export const quarantine = createSecureQuarantine(sources);
/** Received messages whose chat isn't open. */
export const stagedArchive = createSecureStagedArchive(sources);
