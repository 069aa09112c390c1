import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES, ORDINARY_FILE_MAX_BYTES } from '@/core/formats/attachment-limits';
import { parseStatusStory, type StatusStory } from '@/core/formats/special-content';
import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';
import { decodeBase64, encodeMediaBase64, hex, unhex } from './codecs';
import type { Identity } from './identity';
import { open, type SealedBox, seal } from './sealed-packets';

/** All that a viewer needs to look at a status. */
export type StoryManifest = {
  story: StatusStory;
  /** A photo or a video, with its caption. */
  meta: Attachment;
  /** Seals all parts of this one file. */
  key: string;
};

/** `nonce` is hex and `ciphertext` base64. */
export type SealedStoryPart = { nonce: string; ciphertext: string };

const FORMAT = 'roda-server-story-v1';
const LONGEST_PART = Math.ceil((FILE_PART_BYTES + 16) / 3) * 4;

/** Seals the manifest for one viewer. */
export function wrapStory(manifest: StoryManifest, identity: Identity, to: string, random: RandomSource): SealedBox {
  const { story, meta, key } = manifest;
  const data = { format: FORMAT, story, meta, key };
  const { id, createdAt: time } = story;
  return seal(
    { v: 1, id, from: identity.publicKey, to, mode: 'vps-relay', time, type: 'attachment', data },
    identity,
    random,
  );
}

/** Opens what `sender` sealed for the own profile. Whether the status has ended is for the caller to see. */
export function unwrapStory(sealed: SealedBox, identity: Identity, sender: string, id: string): StoryManifest {
  const { nonce, ciphertext } = sealed;
  const packet = open({ nonce, ciphertext }, identity, sender);
  const { format, story, meta, key } = packet.data;
  if (packet.id !== id || packet.type !== 'attachment' || format !== FORMAT || !isHex(key, 64)) throw damaged();
  const manifest = { story: parseStatusStory(story), meta: parseAttachment(meta), key };
  const { kind, bytes } = manifest.meta;
  if (manifest.story.id !== id || kind === 'file' || bytes > ORDINARY_FILE_MAX_BYTES) throw damaged();
  return manifest;
}

export function encryptStoryPart(bytes: Uint8Array, key: string, random: RandomSource): SealedStoryPart {
  const nonce = random(24);
  return { nonce: hex(nonce), ciphertext: encodeMediaBase64(secretBox(unhex(key), nonce).encrypt(bytes)) };
}

export function decryptStoryPart(part: unknown, key: string, expectedBytes: number): Uint8Array {
  // What is too long costs nothing.
  if (!isRecord(part) || !isHex(part.nonce, 48) || !isTextWithin(part.ciphertext, 0, LONGEST_PART)) {
    throw new Error('Повреждённый фрагмент истории.');
  }
  const box = decodeBase64(part.ciphertext);
  let bytes: Uint8Array | undefined;
  try {
    bytes = secretBox(unhex(key), unhex(part.nonce)).decrypt(box);
  } catch {
    // Told below.
  }
  if (bytes?.length !== expectedBytes) throw new Error('Проверка подлинности истории не пройдена.');
  return bytes;
}

export const damaged = () => new Error('Повреждённая история.');
