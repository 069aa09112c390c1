import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { assertLargeVideoPolicy, ORDINARY_FILE_MAX_BYTES } from '@/core/formats/attachment-limits';
import { encodeFilePartBinary, type SealedFilePart } from '@/core/formats/file-part-batch';
import type { RequestBody, TransferOptions } from '../client/request';
import type { ServerClient } from '../client/server-client';

/** `binary`: as bytes instead of hex, only where the server offers it. */
export type PartUploadOptions = TransferOptions & { readonly binary?: boolean };

/** `progressive`: of a file that may still be growing. */
export type PartReadOptions = { readonly signal?: AbortSignal | undefined; readonly progressive?: boolean };

const MOST_PARTS = 2;
const HIGHEST_PART = 0xffff_ffff;

export const fileTransferOperations = {
  /** Registers a file of `parts` parts for a contact. The box holds what the recipient must know of it. */
  async beginFile(
    this: ServerClient,
    recipient: string,
    id: string,
    bytes: number,
    parts: number,
    { nonce, ciphertext }: SealedBox,
    mediaKind?: 'video' | 'envelope',
  ): Promise<unknown> {
    return this.mediaStartRequest('/api/files/start', { recipient, id, bytes, parts, nonce, ciphertext, mediaKind });
  },

  /** The start of any upload, of whatever chat. A video or an envelope above the ordinary limit first needs the server's leave. */
  async mediaStartRequest(this: ServerClient, path: string, body: RequestBody, signal?: AbortSignal): Promise<unknown> {
    const { mediaKind, bytes, stream } = isRecord(body) ? body : {};
    // A streamed upload that ends had its leave when it began.
    const isEnding = path === '/api/groups/history/files/start' && (stream === 'finish' || stream === 'discard');
    const isLarge = typeof bytes === 'number' && bytes > ORDINARY_FILE_MAX_BYTES;
    if (!isEnding && isLarge && (mediaKind === 'video' || mediaKind === 'envelope')) {
      await assertLargeVideoPolicy(() => this.request('/api/video-file-policy', undefined, { signal }), bytes);
    }
    return this.request(path, body, { signal });
  },

  /** Lets the recipient begin with the file while it is still being uploaded. */
  announceFile(this: ServerClient, id: string, signal?: AbortSignal): Promise<unknown> {
    return this.request('/api/files/announce', { id }, { signal });
  },

  fileStatus(
    this: ServerClient,
    sender: string,
    id: string,
    { signal, includeParts = false }: { signal?: AbortSignal | undefined; includeParts?: boolean } = {},
  ): Promise<unknown> {
    const query = new URLSearchParams({ sender, id, ...(includeParts && { includeParts: '1' }) });
    return this.request(`/api/files/status?${query}`, undefined, { signal });
  },

  /** The recipient knows of the file and needs no more wakes for it. */
  acknowledgeFileHeader(this: ServerClient, sender: string, id: string, signal?: AbortSignal): Promise<unknown> {
    return this.request('/api/files/header-ack', { sender, id }, { signal });
  },

  putFilePart(this: ServerClient, id: string, part: number, { nonce, ciphertext }: SealedBox): Promise<unknown> {
    return this.request('/api/files/part', { id, part, nonce, ciphertext });
  },

  async putFileParts(
    this: ServerClient,
    id: string,
    parts: readonly SealedFilePart[],
    { signal, binary = false, trace }: PartUploadOptions = {},
  ): Promise<unknown> {
    const numbers = Array.isArray(parts) ? parts.map(({ part }: SealedFilePart) => part) : undefined;
    if (!arePartNumbers(numbers, Number.MAX_SAFE_INTEGER)) throw wrongReply();
    const options = { signal, uploadTrace: trace };
    if (!binary) return this.request('/api/files/parts', { id, parts }, options);
    const batch = encodeFilePartBinary(id, parts);
    const { pairScope } = this;
    const audience = pairScope ? ({ kind: 'peer', peer: pairScope.peer } as const) : ({ kind: 'audience' } as const);
    this.legacyBinaryContext.set(batch, this.legacyUploads.get(id) ?? audience);
    return this.request('/api/files/parts', batch, options);
  },

  /** The sealed part. */
  async filePart(
    this: ServerClient,
    sender: string,
    id: string,
    part: number,
    { signal, progressive = false }: PartReadOptions = {},
  ): Promise<unknown> {
    const query = new URLSearchParams({ sender, id, part: String(part), ...(progressive && { progressive: '1' }) });
    return this.request(`/api/files/part?${query}`, undefined, { signal });
  },

  /** One or two parts at once, in the order asked for. */
  async fileParts(
    this: ServerClient,
    sender: string,
    id: string,
    parts: readonly number[],
    { signal, progressive = false }: PartReadOptions = {},
  ): Promise<SealedFilePart[]> {
    if (!arePartNumbers(parts, HIGHEST_PART)) throw new Error('Неверные фрагменты файла.');
    const query = new URLSearchParams({ sender, id, parts: parts.join(), ...(progressive && { progressive: '1' }) });
    return (await this.request(`/api/files/parts?${query}`, undefined, { signal })) as SealedFilePart[];
  },

  /** Takes back files of one's own. */
  revokeFiles(this: ServerClient, ids: readonly string[]): Promise<unknown> {
    return this.request('/api/files/revoke', { ids });
  },
};

function arePartNumbers(parts: unknown, highest: number): parts is readonly number[] {
  return (
    Array.isArray(parts) &&
    parts.length >= 1 &&
    parts.length <= MOST_PARTS &&
    new Set(parts).size === parts.length &&
    parts.every(part => isIntegerWithin(part, 0, highest))
  );
}
