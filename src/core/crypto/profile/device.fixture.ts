/*
 * Runs the profile store on in-memory storage whose writes can be made to fail at a chosen point.
 * Writes to secrets, disk, files and blobs pass through one shared hook, which is idle until
 * `withFailingWrite` arms it; the engine's table belongs to the device's content but is not hooked
 * here. Importing the module already wires all this up, so its state is shared within the process
 * and `resetDevice` has to part one run from the next. `startApp` then shows what a fresh store
 * makes of whatever the device holds.
 */
import { provideNativeModule } from '@/native/find-module.memory';
import { createBlobStore } from '@/native/stand-ins/blob-store';
import { blobTable, createMemoryBlobTable } from '@/native/stand-ins/blob-table.memory';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { secrets } from '@/platform/secrets.memory';
import { type Identity, makeIdentity } from '../identity';
import { encryptLocal } from '../local-sealing';
import type { ProfileValue } from './import-journal';
import { createDeviceProfile, getIdentity, nativeProfile, provideProfileServices } from './native-profile';
import type { ProfileStore } from './session-store';

/** Everything that a device keeps when the app is killed, and a count of writes after which it is. */
const blobs = createMemoryBlobTable();
let beforeWrite = () => {};
/**
 * The stores keep this wrapper, which looks up `beforeWrite` at each call. Handed over directly,
 * the idle function would stay in place and arming would have no effect.
 */
const changed = () => beforeWrite();
keyValueStore.beforeWrite = changed;
files.beforeWrite = changed;
secrets.beforeWrite = changed;
provideNativeModule(
  'ZidaZiver',
  createBlobStore({
    ...blobs,
    change: (namespace, key, decide) =>
      blobs.change(namespace, key, held => {
        const decision = decide(held);
        // A decision without `write` only looked, so it doesn't count. `null` does count.
        if (decision.write !== undefined) changed();
        return decision;
      }),
    async put(namespace, key, text) {
      changed();
      await blobs.put(namespace, key, text);
    },
    async removePrefix(namespace, prefix) {
      // Counts as one write, however many entries the prefix covers.
      changed();
      await blobs.removePrefix(namespace, prefix);
    },
  }),
);
provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });

export type DeviceContent = {
  secrets: Map<string, { value: string; access: 'after-first-unlock' | 'when-unlocked' }>;
  disk: Map<string, string>;
  blobs: Map<string, string | null>;
  files: typeof files.held;
  /** What the engine of secure chats keeps. */
  engine: typeof blobTable.held;
};

/**
 * These are the stores' own maps, not copies: clearing or filling them changes the device itself.
 */
export const device: DeviceContent = {
  secrets: secrets.entries,
  disk: keyValueStore.entries,
  blobs: blobs.held,
  files: files.held,
  engine: blobTable.held,
};

export function copyOfDevice(): DeviceContent {
  const { secrets, disk, blobs, files, engine } = device;
  return {
    secrets: new Map(secrets),
    disk: new Map(disk),
    blobs: new Map(blobs),
    files: new Map(files),
    engine: new Map(engine),
  };
}

/**
 * Leaves the device empty without `content`. Pass a copy, never `device` itself: each map is
 * cleared before `content` is read.
 */
export function resetDevice(content?: DeviceContent): void {
  beforeWrite = () => {};
  for (const part of ['secrets', 'disk', 'blobs', 'files', 'engine'] as const) {
    device[part].clear();
    for (const [key, value] of content?.[part] ?? []) (device[part] as Map<string, unknown>).set(key, value);
  }
}

/** Runs `work` while the device takes `landed` more writes and fails the next: a killed app writes nothing after it. Gives the count of tries. */
export async function withFailingWrite(
  landed: number,
  kind: 'killed' | 'one failure',
  work: () => Promise<unknown>,
): Promise<number> {
  let writes = 0;
  beforeWrite = () => {
    writes += 1;
    // With `landed` 2, writes 1 and 2 go through and the third throws. After 'killed' the fourth
    // throws too; after 'one failure' it lands.
    if (kind === 'killed' ? writes > landed : writes === landed + 1) throw new Error('The write failed');
  };
  await work().catch(() => {});
  beforeWrite = () => {};
  // Failed tries are counted as well, so a result above `landed` means that the failure was
  // reached.
  return writes;
}

export async function startApp(): Promise<ProfileStore> {
  // A new store carries over no session from an earlier one and has to find it on the device.
  const store = createDeviceProfile();
  await store.initialize();
  return store;
}

export const SERVER = 'https://rivu.test';

/** A profile as a sign-in brings it. */
export function somebody(login: string) {
  const identity = makeIdentity(randomBytes);
  const { publicKey } = identity;
  const values: ProfileValue[] = [
    [`roda.auth.v1:${publicKey}:${SERVER}`, sealed('token', identity)],
    [`roda.account.v1:${publicKey}`, sealed({ login }, identity)],
    [`roda.server-access.v1:${publicKey}`, sealed({ url: SERVER }, identity)],
    [`roda.contacts.v1:${publicKey}`, sealed([{ name: 'Ада' }], identity)],
    ['roda.preferences.v1', '{"name":"…"}'],
  ];
  return { identity, login, url: SERVER, values };
}

/** A device that has nothing but a profile: gives its keys. */
export async function signedInDevice(): Promise<Identity> {
  resetDevice();
  await nativeProfile.initialize();
  const { identity, login, url } = somebody('anna');
  // The empty list leaves out the records that `somebody` made.
  await nativeProfile.commit(identity, login, url, []);
  return getIdentity();
}

export function sealed(value: unknown, identity: Identity): string {
  // The nonce is random, so sealing the same value twice gives different texts; compare what they
  // open to.
  return encryptLocal(value, identity, randomBytes);
}

export async function* mediaOf(items: readonly (readonly [key: string, value: string])[]) {
  for (const [key, value] of items) yield { key, value };
}
