import { abortError, isAbortError, raceAbort, throwIfAborted } from '@/basics/abort';
import { createPlaces } from '@/basics/places';
import { isHex, isIdentifier, isRecord, isTextWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { type Identity, sameKeys, validatePublicKey } from '@/core/crypto/identity';
import { acquireNativeMediaCrypto } from '@/core/crypto/media-crypto-queue';
import { type PeerPacket, parseOpenedPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { VOICE_MAX_CIPHER_HEX, VOICE_MAX_CLEAR_BYTES } from '@/core/formats/voice-message';
import { accountCryptoModule } from '@/native/account-crypto-module';
import { retryPause } from '@/net/api/client/media-slots';
import { randomBytes } from '@/platform/random';
import type { ConversationHooks } from '../../personal/conversation/hooks';

/** Seals and opens the packets of one chat as `seal` and `open` do, but away from the script thread: for those with media. */
export type MediaWireCrypto = Pick<ConversationHooks, 'mediaSeal' | 'mediaOpen'>;

const CANCELLED = 'Загрузка отменена.';
const DAMAGED = 'Повреждённый конверт.';
const NOT_AUTHENTIC = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';
const FAILED = 'Не удалось проверить очередь отправки.';
/** The JSON text around the two members of a box. */
const BOX_FRAME = 128;
const ROOM_PAUSE_MS = 20;

const takeTurn = createPlaces(1);

export function mediaWireCrypto(identity: Identity, peer: string): MediaWireCrypto {
  const own = { ...identity };
  if (!isIdentifier(own.publicKey, 64) || !isHex(own.secretKey, 64)) throw new Error('Ключ устройства повреждён.');
  const peerKey = validatePublicKey(peer);
  const check = (signal: AbortSignal | undefined) => {
    throwIfAborted(signal, CANCELLED);
    if (!sameKeys(identity, own)) throw new Error('Профиль изменился. Откройте файл заново.');
  };
  const run = async (operation: 'mediaSealBox' | 'mediaOpenBox', input: string, signal: AbortSignal | undefined) => {
    check(signal);
    const result = await runNative(operation, input, peerKey, own.secretKey, signal);
    check(signal);
    return result;
  };

  return {
    async mediaSeal(packet, signal) {
      if (packet.from !== own.publicKey) throw new Error('Неверный отправитель.');
      if (packet.to !== peer || !hasMedia(packet)) throw new Error('Неверное содержимое конверта.');
      const sealed = await run('mediaSealBox', JSON.stringify(packet), signal);
      if (sealed.length > VOICE_MAX_CIPHER_HEX + BOX_FRAME) throw new Error(DAMAGED);
      return parseBox(JSON.parse(sealed));
    },
    async mediaOpen(envelope, signal) {
      const clear = await run('mediaOpenBox', JSON.stringify(parseBox(envelope)), signal);
      if (clear.length > VOICE_MAX_CLEAR_BYTES) throw new Error(DAMAGED);
      return parseOpenedPacket(clear, own, peer);
    },
  };
}

function hasMedia({ type, data }: PeerPacket): boolean {
  return type === 'file-part' || type === 'voice' || (type === 'social' && Boolean(data.voice));
}

function parseBox(box: unknown): SealedBox {
  if (!isRecord(box) || !isTextWithin(box.nonce, 48, 48) || !isTextWithin(box.ciphertext, 0, VOICE_MAX_CIPHER_HEX)) {
    throw new Error(DAMAGED);
  }
  const { nonce, ciphertext } = box;
  if (!isHex(nonce, 48) || ciphertext.length % 2 !== 0 || !ciphertext || !isHex(ciphertext, ciphertext.length)) {
    throw new Error('Неверный формат данных.');
  }
  if (ciphertext.length < 32) throw new Error(NOT_AUTHENTIC);
  return { nonce, ciphertext };
}

/**
 * The whole app shares the memory for such jobs, and a long recording alone takes nearly all of it. Who finds too little left
 * waits for it, and those who come later stay behind: else a recording would never come while photos do.
 */
async function takeRoom(
  input: string,
  seals: boolean,
  signal: AbortSignal = new AbortController().signal,
): Promise<() => void> {
  const leave = await takeTurn(signal, CANCELLED);
  try {
    for (;;) {
      try {
        return acquireNativeMediaCrypto(input, seals, true);
      } catch (error) {
        if (!(error instanceof Error && error.message.includes('queue full'))) throw error;
      }
      await retryPause(ROOM_PAUSE_MS, signal);
    }
  } finally {
    leave();
  }
}

/** An abort ends the wait at once. The job keeps its place in the queue until the module has let go of it. */
async function runNative(
  operation: 'mediaSealBox' | 'mediaOpenBox',
  input: string,
  peerKey: string,
  secretKey: string,
  signal: AbortSignal | undefined,
): Promise<string> {
  const jobId = hex(randomBytes(16));
  const work = async () => {
    try {
      const release = await takeRoom(input, operation === 'mediaSealBox', signal);
      try {
        return await accountCryptoModule()[operation](input, peerKey, secretKey, jobId);
      } finally {
        release();
      }
    } catch (error) {
      throw readableFailure(error);
    }
  };
  const cancel = () => {
    accountCryptoModule()
      .cancelLocalCrypto(jobId)
      .catch(() => {});
  };
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const result: unknown = await raceAbort(work(), signal, CANCELLED);
    if (typeof result !== 'string') throw new Error(FAILED);
    return result;
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** The module tells its failures apart by words. */
function readableFailure(error: unknown): Error {
  if (isAbortError(error)) return error as Error;
  const words = (error instanceof Error ? error.message : String(error)).toLowerCase();
  if (words.includes('canceled') || words.includes('closed')) return abortError(CANCELLED);
  if (words.includes('authentication')) return new Error(NOT_AUTHENTIC);
  return new Error(words.includes('invalid local crypto input') ? DAMAGED : FAILED);
}
