import { throwIfAborted } from '@/basics/abort';
import { isExactRecord, isIdentifier, type UnknownRecord } from '@/basics/record-checks';
import { unhex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { open, type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import type { MessageOptions } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import type { RandomSource } from '@/platform/random';
import {
  type MediaV2FinalManifest,
  type MediaV2OpenManifest,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
} from './records';

/** Opens a transfer: the description of the video, and the key that its segments are sealed with. */
export type MediaV2OpenControl = { v: 2; manifest: MediaV2OpenManifest; contentKey: string };

/** Closes a transfer. */
export type MediaV2FinalControl = { v: 2; manifest: MediaV2FinalManifest };

/**
 * Seals and opens the two headers of a video for one chat. What it opens comes from the contact, and has the members of a
 * header: what they hold is still unread.
 */
export type MediaV2AuthenticatedControl = {
  sealOpen(control: MediaV2OpenControl, signal: AbortSignal): Promise<SealedBox>;
  openOpen(box: SealedBox, signal: AbortSignal): Promise<UnknownRecord>;
  sealFinal(control: MediaV2FinalControl, signal: AbortSignal): Promise<SealedBox>;
  openFinal(box: SealedBox, signal: AbortSignal): Promise<UnknownRecord>;
};

/** The members of an attachment packet that carry the headers. */
export const MEDIA_V2_OPEN_FIELD = 'mediaV2Open';
export const MEDIA_V2_FINAL_FIELD = 'mediaV2Final';

const BROKEN_HEADER = 'Повреждён заголовок потокового видео.';
const BROKEN_FINAL = 'Повреждён итог потокового видео.';
const CANCELLED = 'Передача видео отменена.';

export const isOpenControl = (value: unknown): value is UnknownRecord =>
  isExactRecord(value, ['v', 'manifest', 'contentKey']) && value.v === 2;

export const isFinalControl = (value: unknown): value is UnknownRecord =>
  isExactRecord(value, ['v', 'manifest']) && value.v === 2;

/** The caller overwrites the bytes when it is done with them. */
export function decodeKey(text: unknown): Uint8Array {
  if (!isIdentifier(text, 64)) throw new Error('Повреждён ключ потокового видео.');
  return unhex(text);
}

export function parseMediaV2OpenControl(value: unknown): MediaV2OpenControl {
  if (!isOpenControl(value)) throw new Error(BROKEN_HEADER);
  decodeKey(value.contentKey).fill(0);
  return { v: 2, manifest: parseMediaV2OpenManifest(value.manifest), contentKey: value.contentKey as string };
}

export function parseMediaV2FinalControl(value: unknown): MediaV2FinalControl {
  if (!isFinalControl(value)) throw new Error(BROKEN_FINAL);
  return { v: 2, manifest: parseMediaV2FinalManifest(value.manifest) };
}

/** The open header in a contact's packet, or nothing when that is an ordinary attachment or none at all. */
export function pairMediaV2OpenControl({ type, data }: PeerPacket): UnknownRecord | undefined {
  if (type !== 'attachment' || !Object.hasOwn(data, MEDIA_V2_OPEN_FIELD)) return undefined;
  const control = data[MEDIA_V2_OPEN_FIELD];
  if (!isOpenControl(control)) throw new Error(BROKEN_HEADER);
  return control;
}

export type PairHeaderConfig = {
  readonly identity: Identity;
  readonly peer: string;
  readonly mode: ConnectionMode;
  /** That of the message that shows the video. */
  readonly time: number;
  readonly caption?: string | undefined;
  readonly options?: MessageOptions | undefined;
  readonly random: RandomSource;
  /** Fails when the chat may not write to the contact. */
  authorize(signal: AbortSignal): Promise<void>;
  /** Fails when the chat has another connection or pairing than before. */
  assertCurrent(): void;
};

/** Headers between the two accounts of an ordinary personal chat: they travel as attachment packets. */
export function createPairMediaV2AuthenticatedControl(config: PairHeaderConfig): MediaV2AuthenticatedControl {
  const { identity, peer, mode, time, caption, options, random, authorize, assertCurrent } = config;

  async function check(signal: AbortSignal): Promise<void> {
    throwIfAborted(signal, CANCELLED);
    assertCurrent();
    await authorize(signal);
    assertCurrent();
    throwIfAborted(signal, CANCELLED);
  }

  function sealed(id: string, data: UnknownRecord): SealedBox {
    const packet: PeerPacket = { v: 1, id, from: identity.publicKey, to: peer, mode, time, type: 'attachment', data };
    return seal(packet, identity, random);
  }

  return {
    async sealOpen(control, signal) {
      await check(signal);
      const { id, name, reservedBytes } = control.manifest;
      const attachment = mediaV2ProvisionalAttachment({ name, reservedBytes, ...(caption && { caption }) });
      return sealed(id, { attachment, ...options, [MEDIA_V2_OPEN_FIELD]: control });
    },
    async openOpen(box, signal) {
      await check(signal);
      const control = pairMediaV2OpenControl(open(box, identity, peer));
      if (!control) throw new Error('Конверт не содержит потокового видео.');
      return control;
    },
    async sealFinal(control, signal) {
      await check(signal);
      return sealed(control.manifest.id, { [MEDIA_V2_FINAL_FIELD]: control });
    },
    async openFinal(box, signal) {
      await check(signal);
      const { type, data } = open(box, identity, peer);
      const control = data[MEDIA_V2_FINAL_FIELD];
      if (type !== 'attachment' || !isFinalControl(control)) throw new Error(BROKEN_FINAL);
      return control;
    },
  };
}
