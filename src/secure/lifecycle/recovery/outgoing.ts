import { isHex, isIntegerWithin, isRecord, isTextWithin } from '@/basics/record-checks';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { LegacyRecoveryArchive } from '@/secure/protocol/journals/legacy-archive';
import { demandWhole } from './open-kept';
import { PLAIN_NONCE } from './read-part';
import type { FinishedTransfer } from './transfer';

/** Something of the owner that waits to be sent in the ordinary way. */
export type LegacyOutgoingItem = {
  readonly id: string;
  readonly peer: string;
  /** Where it waits. */
  readonly key: string;
  /** By which its sending is stopped, where that isn't `key` and its id. */
  readonly cancelKey?: string;
  readonly row: object;
  readonly meta?: Attachment;
  readonly bytes?: Uint8Array;
  readonly voice?: VoiceMessage;
  /** Stops the old sending. */
  cancel(): Promise<unknown>;
};

const LONGEST_SUMMARY = 8192;

/** Moves an own item into the archive. It is never sent in the old way from then on. */
export async function archiveOutgoing(
  archive: LegacyRecoveryArchive,
  owner: string,
  item: LegacyOutgoingItem,
): Promise<FinishedTransfer> {
  const { id, peer, key, row, voice } = item;
  demandWhole(isHex(id, 32) && isHex(peer, 64) && key.includes(owner) && isRecord(row));
  const meta = item.meta && parseAttachment(item.meta);
  const bytes = item.bytes ?? new Uint8Array();
  demandWhole(!meta || (bytes.length === meta.bytes && (await digestFile(bytes)) === meta.digest));
  const { text, time } = row;
  const parts = meta?.parts ?? 0;
  const token = await archive.prepare(owner, {
    v: 3,
    owner,
    source: { kind: 'peer', peer, id },
    link: { kind: 'outgoing', key: item.cancelKey ?? `${key}:send:${id}`, id },
    raw: row,
    opened: { localMedia: true, ...(voice && { voice }) },
    summary: {
      type: 'outgoing',
      text: isTextWithin(text, 1, LONGEST_SUMMARY) ? text : 'Старая исходящая запись',
      time: isIntegerWithin(time, 0) ? time : 0,
    },
    parts,
    ...(meta && { meta }),
  });
  for (let index = 0; index < parts; index++) {
    const part = bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES);
    await archive.putPart(owner, token, index, { nonce: PLAIN_NONCE, ciphertext: encodeMediaBase64(part) });
  }
  await archive.finish(owner, token, meta?.digest);
  return { token, manifest: await archive.cancel(owner, token, item.cancel) };
}
