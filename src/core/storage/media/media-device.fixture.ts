import { afterEach, beforeEach } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { Attachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { provideNativeModule } from '@/native/find-module.memory';
import { createBlobStore } from '@/native/stand-ins/blob-store';
import { createMemoryBlobTable } from '@/native/stand-ins/blob-table.memory';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';

export const peer = 'c'.repeat(64);
export const id = '1'.repeat(32);

/** All that outlives the app on this device, and the profile that it belongs to. */
export const device: { identity: Identity; blobs: Map<string, string | null> } = {
  identity: { publicKey: '', secretKey: '', historyKey: '' },
  blobs: new Map(),
};

let beforeWrite: ((address?: string) => void) | undefined;

/** An empty device before each test. */
export function emptyDeviceBeforeEach(): void {
  beforeEach(async () => {
    const table = createMemoryBlobTable();
    device.blobs = table.held;
    const change: typeof table.change = (namespace, key, decide) =>
      table.change(namespace, key, held => {
        const decision = decide(held);
        if (decision.write !== undefined) beforeWrite?.();
        return decision;
      });
    const put: typeof table.put = async (namespace, key, text) => {
      beforeWrite?.();
      await table.put(namespace, key, text);
    };
    const removePrefix: typeof table.removePrefix = async (namespace, prefix) => {
      beforeWrite?.();
      await table.removePrefix(namespace, prefix);
    };
    provideNativeModule('ZidaZiver', createBlobStore({ ...table, put, change, removePrefix }));
    files.held.clear();
    keyValueStore.entries.clear();
    keyValueStore.beforeWrite = () => beforeWrite?.();
    files.beforeWrite = address => beforeWrite?.(address);
    await nativeProfile.initialize();
    device.identity = await getIdentity();
  });
  afterEach(() => {
    beforeWrite = undefined;
  });
}

/**
 * Runs `work` on a device that is switched off after `landed` writes. The next write leaves a torn file if it makes a new
 * one, and none comes after it. True when the work came to its end before that.
 */
export async function switchedOffAfter(landed: number, work: () => Promise<unknown>): Promise<boolean> {
  let left = landed;
  beforeWrite = address => {
    left--;
    if (left === -1 && address && !address.endsWith('/') && !files.held.has(address)) {
      files.held.set(address, { content: new Uint8Array(1), modified: 1 });
    }
    if (left < 0) throw new Error('The device is off');
  };
  try {
    await work();
    return true;
  } catch {
    return false;
  } finally {
    beforeWrite = undefined;
  }
}

/** Runs `work` on a device without any room left. */
export async function onFullDisk(work: () => Promise<unknown>): Promise<unknown> {
  beforeWrite = () => {
    throw new Error('database or disk is full (13)');
  };
  try {
    return await work().catch(failure => failure);
  } finally {
    beforeWrite = undefined;
  }
}

/** Calls `act` once, right before the write number `at`, and lets the write go on. */
export function duringWrite(at: number, act: () => void): void {
  let left = at;
  beforeWrite = () => {
    if (left-- === 0) act();
  };
}

/** A file with its record. */
export async function fileOf(
  size: number,
  mime = 'text/plain',
): Promise<{ attachment: Attachment; bytes: Uint8Array }> {
  const bytes = Uint8Array.from({ length: size }, (_, at) => (at * 7 + (at >> 8)) % 251);
  const attachment: Attachment = {
    name: 'Заметки.txt',
    mime,
    bytes: size,
    parts: partCount(size),
    digest: await digestFile(bytes),
    kind: 'file',
  };
  return { attachment, bytes };
}
