import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { createSingleFlight } from '@/basics/single-flight';
import { randomBytes } from '@/platform/random';
import type { Secrets } from '@/platform/secrets';
import type { BlobTable } from '../stand-ins/blob-table';

/** Stays on the device: a copied state would use its keys a second time. */
const SEALING_KEY = 'rivu.secure-engine-key.v1';
const NONCE = 24;
const NAMESPACE = 'secure-engine';

export type SealedRecords = ReturnType<typeof createSealedRecords>;

/** Records on the disk, each sealed for its place. */
export function createSealedRecords(table: BlobTable, keys: Secrets) {
  const creation = createSingleFlight<string>();

  async function newKey(): Promise<string> {
    const key = bytesToHex(randomBytes(32));
    // A push reads the state on a locked phone.
    await keys.set(SEALING_KEY, key, 'after-first-unlock');
    return key;
  }

  return {
    sealed: (place: string): Promise<string | null> => table.get(NAMESPACE, place),

    /** Nothing for storage that was moved here without its key. */
    async open(place: string, sealed: string): Promise<Uint8Array | undefined> {
      const key = await keys.get(SEALING_KEY);
      return key === null ? undefined : open(sealed, place, key);
    },

    async write(place: string, bytes: Uint8Array): Promise<void> {
      const key = await creation('key', async () => (await keys.get(SEALING_KEY)) ?? (await newKey()));
      const write = seal(bytes, place, key);
      await table.change(NAMESPACE, place, () => ({ write, answer: undefined }));
    },

    /**
     * Writes all `entries` in one step, where null forgets one, and gives what now stands at `place`. Nothing changes, and
     * nothing comes back, when something else than `sealed` stood there.
     */
    async swap(
      place: string,
      sealed: string,
      entries: ReadonlyMap<string, Uint8Array | null>,
    ): Promise<string | undefined> {
      const key = await keys.get(SEALING_KEY);
      if (key === null) return undefined;
      const texts = new Map([...entries].map(([name, bytes]) => [name, bytes && seal(bytes, name, key)]));
      const isWritten = await table.write(NAMESPACE, [...texts], [place, sealed]);
      return isWritten ? (texts.get(place) ?? undefined) : undefined;
    },

    forget: (prefix: string): Promise<void> => table.removePrefix(NAMESPACE, prefix),
  };
}

function seal(bytes: Uint8Array, place: string, key: string): string {
  const nonce = randomBytes(NONCE);
  return bytesToHex(nonce) + bytesToHex(xchacha20poly1305(hexToBytes(key), nonce, utf8ToBytes(place)).encrypt(bytes));
}

function open(sealed: string, place: string, key: string): Uint8Array | undefined {
  try {
    const bytes = hexToBytes(sealed);
    return xchacha20poly1305(hexToBytes(key), bytes.subarray(0, NONCE), utf8ToBytes(place)).decrypt(
      bytes.subarray(NONCE),
    );
  } catch {
    return undefined;
  }
}
