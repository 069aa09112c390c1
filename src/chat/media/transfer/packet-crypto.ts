/*
 * Seals and opens one chat's media packets through `runMediaJob`, bound to a single identity and
 * peer. Both methods check their input, go through `run`, which waits for room and looks at the
 * signal and the identity before and after the job, and then check the size and shape of the
 * result.
 */
import { throwIfAborted } from '@/basics/abort';
import { isHex, isIdentifier } from '@/basics/record-checks';
import { type Identity, sameKeys, validatePublicKey } from '@/core/crypto/identity';
import { MEDIA_CANCELLED, parseMediaBox, runMediaJob } from '@/core/crypto/media-box';
import { mediaCryptoRoom } from '@/core/crypto/media-crypto-queue';
import { type PeerPacket, parseOpenedPacket } from '@/core/crypto/sealed-packets';
import { VOICE_MAX_CIPHER_HEX, VOICE_MAX_CLEAR_BYTES } from '@/core/formats/voice-message';
import type { ConversationHooks } from '../../personal/conversation/hooks';

/** Seals and opens the packets of one chat as `seal` and `open` do, but away from the script thread: for those with media. */
export type MediaWireCrypto = Pick<ConversationHooks, 'mediaSeal' | 'mediaOpen'>;

const DAMAGED = 'Повреждённый конверт.';
const MALFORMED = { damaged: DAMAGED, words: /invalid local crypto input/i };
/** The JSON text around the two members of a box. */
const BOX_FRAME = 128;

export function mediaWireCrypto(identity: Identity, peer: string): MediaWireCrypto {
  // A copy, so that `check` notices when the caller's identity object is changed later.
  const own = { ...identity };
  if (!isIdentifier(own.publicKey, 64) || !isHex(own.secretKey, 64)) throw new Error('Ключ устройства повреждён.');
  const peerKey = validatePublicKey(peer);
  const check = (signal: AbortSignal | undefined) => {
    throwIfAborted(signal, MEDIA_CANCELLED);
    if (!sameKeys(identity, own)) throw new Error('Профиль изменился. Откройте файл заново.');
  };
  const run = async (operation: 'mediaSealBox' | 'mediaOpenBox', input: string, signal: AbortSignal | undefined) => {
    check(signal);
    const result = await runMediaJob(
      (module, id) => module[operation](input, peerKey, own.secretKey, id),
      () => mediaCryptoRoom(input, operation === 'mediaSealBox', true, signal),
      MALFORMED,
      signal,
    );
    // The job may have taken long: a result that comes after an abort or a change of profile is
    // dropped.
    check(signal);
    return result;
  };

  return {
    async mediaSeal(packet, signal) {
      // Compared with the copied key, before anything is serialised or queued.
      if (packet.from !== own.publicKey) throw new Error('Неверный отправитель.');
      if (packet.to !== peer || !hasMedia(packet)) throw new Error('Неверное содержимое конверта.');
      const sealed = await run('mediaSealBox', JSON.stringify(packet), signal);
      // The sealed text is JSON, so it may be longer than the ciphertext. Names, quotes and a
      // nonce of 48 digits take 76 characters, which fits into the 128 allowed.
      if (sealed.length > VOICE_MAX_CIPHER_HEX + BOX_FRAME) throw new Error(DAMAGED);
      return parseBox(JSON.parse(sealed));
    },
    async mediaOpen(envelope, signal) {
      // The box is parsed first, so a malformed one never takes up room in the queue.
      const clear = await run('mediaOpenBox', JSON.stringify(parseBox(envelope)), signal);
      if (clear.length > VOICE_MAX_CLEAR_BYTES) throw new Error(DAMAGED);
      return parseOpenedPacket(clear, own, peer);
    },
  };
}

/**
 * A "social" packet counts only when it carries a voice; a plain one is refused by `mediaSeal`.
 */
function hasMedia({ type, data }: PeerPacket): boolean {
  return type === 'file-part' || type === 'voice' || (type === 'social' && Boolean(data.voice));
}

const parseBox = (box: unknown) => parseMediaBox(box, VOICE_MAX_CIPHER_HEX, DAMAGED);
