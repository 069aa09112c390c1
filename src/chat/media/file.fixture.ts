import { onTestFinished, vi } from 'vitest';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import type { LoadedAttachment } from '@/core/storage/media/attachment-store';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { type Friend, newChat, newFriend } from '../personal/conversation/conversation.fixture';

/** A photo as it is handed over to be sent. Those of one name and size are the same. */
export async function newFile(name: string, size: number, more: Partial<Attachment> = {}): Promise<LoadedAttachment> {
  const start = name.charCodeAt(0);
  const bytes = new Uint8Array(size).map((_, at) => start + at * 31 + (at >> 7));
  const meta: Attachment = {
    name,
    mime: 'image/jpeg',
    kind: 'image',
    bytes: size,
    parts: partCount(size),
    digest: await digestFile(bytes),
    delivery: { v: 1 },
    ...more,
  };
  return { meta, bytes };
}

export function partOf(file: LoadedAttachment, index: number): string {
  return encodeMediaBase64(file.bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES));
}

type StoredFile = { header: string; count: number; parts: Map<number, SealedBox>; isTaken: boolean };

export const BATCHES = {
  filePartBatch: { v: 1, maxParts: 2, maxBodyBytes: 1_500_000 },
  filePartBinaryBatch: { v: 1, maxParts: 2, maxBodyBytes: 720_000, format: 'rivu-parts-v1' },
};

/**
 * What the server keeps of the files between a chat and its friend. It takes everything once: other bytes for what it has fail.
 * `before` sees every call, and fails it by throwing.
 */
export function newFileServer(friend: Friend = newFriend()) {
  const files = new Map<string, StoredFile>();
  const envelopes = new Map<string, string>();
  const fileOf = (id: string) => files.get(id)!;
  const server = {
    friend,
    files,
    calls: [] as string[],
    before: async (_call: string) => {},
    /** What the start of an upload offers besides what is there. */
    offers: { ...BATCHES, progressiveFile: 1 } as object,
    async call(name: string) {
      server.calls.push(name);
      await server.before(name);
    },
    blocklist: async () => ({ peers: [] }),
    async beginFile(_peer: string, id: string, _bytes: number, count: number, header: SealedBox) {
      await server.call('start');
      const file = files.get(id) ?? { header: header.ciphertext, count, parts: new Map(), isTaken: false };
      if (file.header !== header.ciphertext)
        throw new ServerRequestError('Another file has this id', 409, { isTaken: true });
      files.set(id, file);
      return { uploaded: [...file.parts.keys()], delivered: file.isTaken, ...server.offers };
    },
    async announceFile() {
      await server.call('announce');
      return { announced: true };
    },
    async putFilePart(id: string, part: number, box: SealedBox) {
      await server.call(`part ${part}`);
      const held = fileOf(id).parts.get(part);
      if (held && held.ciphertext !== box.ciphertext) throw new Error(`Part ${part} has come with other bytes`);
      fileOf(id).parts.set(part, { nonce: box.nonce, ciphertext: box.ciphertext });
    },
    async putFileParts(id: string, parts: readonly SealedFilePart[], { binary }: { binary?: boolean }) {
      await server.call(`${binary ? 'bytes' : 'json'} ${parts.map(({ part }) => part)}`);
      for (const { part, nonce, ciphertext } of parts) {
        const held = fileOf(id).parts.get(part);
        if (held && held.ciphertext !== ciphertext) throw new Error(`Part ${part} has come with other bytes`);
        fileOf(id).parts.set(part, { nonce, ciphertext });
      }
      return { ok: true, uploaded: parts.map(({ part }) => part) };
    },
    async send(_peer: string, id: string, _kind: string, box: SealedBox) {
      await server.call('envelope');
      if ((envelopes.get(id) ?? box.ciphertext) !== box.ciphertext)
        throw new ServerRequestError('Another envelope has this id', 409, { isTaken: true });
      envelopes.set(id, box.ciphertext);
    },
    async fileStatus(_sender: string, id: string) {
      await server.call('status');
      const { parts, count } = fileOf(id);
      const uploaded = [...parts.keys()];
      const filePartReadBatch = BATCHES.filePartBinaryBatch;
      return { ready: uploaded.length === count, progressiveParts: 1, uploaded, filePartReadBatch };
    },
    async acknowledgeFileHeader() {},
    async filePart(_sender: string, id: string, part: number) {
      await server.call(`read ${part}`);
      return fileOf(id).parts.get(part);
    },
    async fileParts(_sender: string, id: string, parts: readonly number[]) {
      await server.call(`read ${parts}`);
      return parts.map(part => ({ part, ...fileOf(id).parts.get(part)! }));
    },
    async revokeFiles() {},
    async ack(_sender: string, id: string) {
      await server.call('ack');
      fileOf(id).isTaken = true;
    },
    close() {},
    origin: 'https://rivu.test',

    /** The friend uploads a file: all of it, or some of its parts. Gives the packet that tells of it. */
    upload(to: string, id: string, file: LoadedAttachment, some?: readonly number[]): PeerPacket {
      const { meta } = file;
      const stored = files.get(id) ?? { header: '', count: meta.parts, parts: new Map(), isTaken: false };
      files.set(id, stored);
      for (const index of some ?? Array.from({ length: meta.parts }, (_, part) => part)) {
        const packet = friend.packet(to, 'file-part', { index, base64: partOf(file, index) }, id);
        const { nonce, ciphertext } = friend.envelope(packet);
        stored.parts.set(index, { nonce, ciphertext });
      }
      return friend.packet(to, 'attachment', { attachment: meta }, id);
    },
    /** What has come of an own file, as the friend reads it: the text of each part, in their order. */
    partsOf(sender: string, id: string): unknown[] {
      const { parts, count } = fileOf(id);
      return Array.from({ length: count }, (_, index) => {
        const box = parts.get(index);
        return box && friend.open(box, sender).data.base64;
      });
    },
  };
  return server;
}

export type FileServer = ReturnType<typeof newFileServer>;

/** Starts the app on the present device, with the chat connected. */
export async function startChat(server: FileServer, hooks: Parameters<typeof newChat>[1] = {}) {
  const started = await newChat(server.friend, hooks);
  await started.chat.load();
  started.chat.server = server as unknown as ServerClient;
  // Its transfers would keep the places of the next test.
  onTestFinished(() => started.chat.close());
  return started;
}

/** On a busy machine a file takes its time. */
export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { interval: 5 });
}
