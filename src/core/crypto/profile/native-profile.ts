import { personalHistoryDisk } from '@/core/storage/history/history-pages';
import { nativeBlobAdapter, nativeLocalBlobs } from '@/core/storage/media/blob-store';
import { canonicalLocalMediaRecord, mediaBlobNamespaceForKey } from '@/core/storage/media/media-records';
import { clearLocalMediaOwner } from '@/core/storage/media/owner-media';
import { systemShareModule } from '@/native/system-share';
import { keyValueStore } from '@/platform/key-value-store';
import { type RandomSource, randomBytes } from '@/platform/random';
import { secrets } from '@/platform/secrets';
import type { Identity } from '../identity';
import type { ProfileDevice, ProfileHooks, ProfileMedia } from './profile-state';
import { createNativeSessionStore, type ProfileStore } from './session-store';
import { nativeSessionKeys } from './stored-keys';

/** What the profile store needs of the floors above it. */
export type ProfileServices = {
  /** The life of the profile's secure device. */
  lifecycle: ProfileHooks;
  /** Erases the files that were prepared from the media of a deleted profile, and its streamed videos. */
  clearPreparedMediaOwner(publicKey: string): Promise<void>;
};

let services: ProfileServices | null = null;

/** The app hands these in at its start, before `initialize`. */
export function provideProfileServices(provided: ProfileServices): void {
  services = provided;
}

function requireServices(): ProfileServices {
  // Going on without them would leave a secure device in use, or a deleted profile's files on the disk.
  if (!services) throw new Error('The services of the profile store were not provided');
  return services;
}

export const nativeRandom: RandomSource = randomBytes;
export { nativeRandom as random };

/** The share sheet must let go of a profile's keys before the record of the session changes. */
async function revokeShareContext(key: string): Promise<void> {
  if (key === nativeSessionKeys.session) await systemShareModule().setContext(null);
}

const sessionSecrets: ProfileDevice['secrets'] = {
  getItem: key => secrets.get(key),
  async setItem(key, text) {
    await revokeShareContext(key);
    // A push starts the app on a locked phone, and all it needs of these records is the session.
    await secrets.set(key, text, key === nativeSessionKeys.session ? 'after-first-unlock' : 'when-unlocked');
  },
  async removeItem(key) {
    await revokeShareContext(key);
    await secrets.remove(key);
  },
};

const stage = nativeLocalBlobs('stage');

export const nativeSessionMedia: ProfileMedia = {
  stage: {
    get: key => stage.get(key),
    set: (key, text) => stage.set(key, text),
    remove: key => stage.remove(key),
    keys: prefix => stage.keys(prefix),
  },
  prove: (key, text, identity) => restoredMedia(key, text, identity).text,
  async write(key, text, identity) {
    const media = restoredMedia(key, text, identity);
    await nativeBlobAdapter(media.namespace).set(key, media.text);
  },
  keys: async () => [...(await nativeLocalBlobs('attachment').keys()), ...(await nativeLocalBlobs('voice').keys())],
};

function restoredMedia(key: string, text: string, identity: Identity) {
  const namespace = mediaBlobNamespaceForKey(key, identity.publicKey);
  if (!namespace) throw new Error('Файл резервной копии повреждён или неполон. Данные не изменены.');
  return { namespace, text: canonicalLocalMediaRecord(key, text, identity) };
}

/** A profile store over this device. The app holds one; another one finds what a restarted process would find. */
export function createDeviceProfile(): ProfileStore {
  return createNativeSessionStore(
    sessionSecrets,
    { ...personalHistoryDisk, getAllKeys: keyValueStore.getAllKeys, getKeys: keyValueStore.getKeys },
    nativeRandom,
    async publicKey => {
      const { clearPreparedMediaOwner } = requireServices();
      // Marks among the stored media lead to some of the files.
      await clearPreparedMediaOwner(publicKey);
      await clearLocalMediaOwner(publicKey);
    },
    {
      beforeActivate: async (...change) => requireServices().lifecycle.beforeActivate?.(...change),
      beforeClose: async (...closing) => requireServices().lifecycle.beforeClose?.(...closing),
    },
    nativeSessionMedia,
  );
}

/** The one profile store of the process. It is not initialized here. */
export const nativeProfile = createDeviceProfile();

export const { getIdentity, inspectIdentity: inspectNativeIdentity, loadedIdentity } = nativeProfile;
