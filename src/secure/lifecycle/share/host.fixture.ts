/*
 * Stands in for the share sheet's host on top of a real engine and a real client, with the file,
 * the sealed parts and the jobs held in memory. Calls for a chat first ask the engine for its
 * current instance, and those that need a room find it through the fence of that chat. The sealed
 * parts last as long as the host.
 */
import { encodeMediaBase64, hex } from '@/core/crypto/codecs';
import { secureMediaCipher } from '@/core/crypto/group-media-cipher';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import type { SecureMessagingBridge } from '@/secure/protocol/engine/bridge';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import type { SecureShareHost } from './host';
import type { SecureShareJob, SecureShareSelection } from './job';

/** The share sheet of a phone, which has one file to share. */
export function createShareHost(
  owner: string,
  engine: SecureMessagingBridge,
  client: ServerClient,
  file: Uint8Array,
): SecureShareHost & { readonly jobs: SecureShareJob[] } {
  const parts = new Map<string, SealedBox>();
  const jobs: SecureShareJob[] = [];
  const instance = async () => (await engine.status(owner))!.instance;

  async function secureStatus(selection: SecureShareSelection) {
    const status = (await engine.status(owner))!;
    // The two accounts are sorted, so the key is the same whichever side asks.
    const key = secureContextKey(
      selection.kind === 'group'
        ? { kind: 'group', groupId: selection.id }
        : { kind: 'peer', accounts: [owner, selection.id].sort() as [string, string], pairEpoch: selection.epoch },
    );
    const fence = status.fences.find(({ contextKey }) => contextKey === key);
    // Without a matching fence the field is left out. `securePending` and `secureAdvanceCursor`
    // count on it and throw if they are called before the chat has one.
    return { ...status, ...(fence && { fence }) };
  }
  return {
    jobs,
    active() {},
    secureStatus,
    secureExecute: async (_chat, revision, operation, position) =>
      engine.execute(owner, await instance(), revision, operation, undefined, position),
    securePending: async chat => engine.pending(owner, await instance(), false, (await secureStatus(chat)).fence!.room),
    secureAck: async (_chat, queueId) => engine.acknowledge(owner, await instance(), queueId),
    secureAdvanceCursor: async (chat, from, through) =>
      engine.advanceCursor(owner, await instance(), (await secureStatus(chat)).fence!.room, from, through),
    request: (path, body) => client.request(path, body as never),
    random: async length => hex(randomBytes(length)),
    // Adds an entry at each call and replaces none, so a job that is saved twice stands here
    // twice, the newest last.
    persist: async job => void jobs.push(job),
    async part(jobId, index, sealed) {
      if (sealed) parts.set(`${jobId}:${index}`, sealed);
      return parts.get(`${jobId}:${index}`);
    },
    // `subarray` stops at the end of the file: the last part is shorter, and a number beyond it
    // gives an empty one.
    readPart: async (_id, index) =>
      encodeMediaBase64(file.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES)),
    seal: (value, { key }) => secureMediaCipher.seal(value, key),
  };
}
