import { abortError, raceAbort, throwIfAborted } from '@/basics/abort';
import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { decryptLocalAsync as decryptSmall } from '@/core/storage/media/native-sealing';
import { type AccountCryptoModule, accountCryptoModule } from '@/native/account-crypto-module';
import { randomBytes } from '@/platform/random';
import { createArchiveJsonReader } from './archive-json-reader';
import { createArchiveReadQueue } from './archive-read-queue';
import { parseHistoryText } from './history-envelope';
import { UNREADABLE_HISTORY } from './key-material';

export { encryptLocalAsync } from '@/core/storage/media/native-sealing';

const ABORTED = 'Операция отменена.';
const BUSY = 'Дождитесь завершения работы с историей и повторите попытку.';

/** Up to here a sealed text is opened in one call. */
const LONGEST_SMALL_TEXT = 4_194_304;
const CHUNK_LENGTH = 262_144;
const BYTES_PER_READ = 131_008;
const LONGEST_READ = 131_075;
const MOST_OPENINGS = 4;
const TAG_LENGTH = 32;

/** One text that is being opened, for all who want it. */
type Opening = {
  text: string;
  scope: Identity;
  control: AbortController;
  waiting: number;
  result: Promise<unknown>;
};

const openings: Opening[] = [];
const readInTurn = createArchiveReadQueue(268_435_456);

/** `decryptLocal` away from the script thread, for texts of any length. */
export function decryptLocalAsync(
  text: string,
  identity: Identity,
  signal?: AbortSignal,
  parsed?: unknown,
): Promise<unknown> {
  return typeof text === 'string' && text.length > LONGEST_SMALL_TEXT
    ? decryptArchiveHistory(text, identity, signal, parsed)
    : decryptSmall(text, identity, signal);
}

/**
 * Opens a sealed text piece by piece. Callers who ask for the same text get the same value: it is not to be changed.
 * Each can leave by its own signal; when nobody waits any more, the opening ends.
 */
export async function decryptArchiveHistory(
  text: string,
  identity: Identity,
  signal?: AbortSignal,
  parsed?: unknown,
): Promise<unknown> {
  throwIfAborted(signal, ABORTED);
  if (typeof text !== 'string' || !isHex(identity.historyKey, 64)) throw new Error(UNREADABLE_HISTORY);
  const opening = openings.find(held => isFor(held, text, identity)) ?? startOpening(text, identity, parsed);
  opening.waiting++;
  try {
    const value = await raceAbort(opening.result, signal, ABORTED);
    throwIfAborted(signal, ABORTED);
    return value;
  } finally {
    if (--opening.waiting === 0) opening.control.abort();
  }
}

function isFor({ control, scope, text: held }: Opening, text: string, identity: Identity): boolean {
  return !control.signal.aborted && sameKeys(scope, identity) && held === text;
}

function startOpening(text: string, identity: Identity, parsed: unknown): Opening {
  // One that was aborted counts until it has wound down: it still holds its place on the other side.
  if (openings.length >= MOST_OPENINGS) throw new Error(BUSY);
  const control = new AbortController();
  const { historyKey } = identity;
  const open = () => openArchive(text, historyKey, control.signal, parsed);
  const result = readInTurn(2 * text.length, open, control.signal);
  const opening: Opening = { text, scope: { ...identity }, control, waiting: 0, result };
  openings.push(opening);
  const forget = () => {
    openings.splice(openings.indexOf(opening), 1);
  };
  result.then(forget, forget);
  return opening;
}

async function openArchive(text: string, historyKey: string, signal: AbortSignal, parsed: unknown): Promise<unknown> {
  throwIfAborted(signal, ABORTED);
  const { nonce, ciphertext } = sealedBox(text, parsed);
  const jobId = hex(randomBytes(16));
  let module: AccountCryptoModule | undefined;
  const stop = () => {
    module?.archiveClose(jobId).catch(() => {});
  };
  signal.addEventListener('abort', stop, { once: true });
  let value: unknown;
  try {
    module = accountCryptoModule();
    value = await readArchive(module, jobId, historyKey, nonce, ciphertext, signal);
  } catch (failure) {
    signal.removeEventListener('abort', stop);
    await module?.archiveClose(jobId).catch(() => {});
    if (signal.aborted) throw abortError(ABORTED);
    const words = failure instanceof Error ? failure.message : String(failure);
    throw new Error(/busy|queue full/i.test(words) ? BUSY : UNREADABLE_HISTORY);
  }
  signal.removeEventListener('abort', stop);
  await module.archiveClose(jobId).catch(() => {
    throw new Error(UNREADABLE_HISTORY);
  });
  return value;
}

async function readArchive(
  module: AccountCryptoModule,
  jobId: string,
  historyKey: string,
  nonce: string,
  ciphertext: string,
  signal: AbortSignal,
): Promise<unknown> {
  const check = () => throwIfAborted(signal, ABORTED);
  const step = async <Result>(call: () => Promise<Result>): Promise<Result> => {
    check();
    const result = await call();
    check();
    return result;
  };

  const clearLength = (ciphertext.length - TAG_LENGTH) / 2;
  const tag = ciphertext.slice(0, TAG_LENGTH);
  await step(() => module.archiveOpen(historyKey, nonce, tag, clearLength, jobId));
  for (let index = 0, at = TAG_LENGTH; at < ciphertext.length; index++, at += CHUNK_LENGTH) {
    await step(() => module.archiveAppend(jobId, index, ciphertext.slice(at, at + CHUNK_LENGTH)));
  }
  await step(() => module.archiveAuthenticate(jobId));

  const reader = createArchiveJsonReader(check);
  const mostReads = Math.ceil(clearLength / BYTES_PER_READ) + 2;
  for (let index = 0; index < mostReads; index++) {
    const piece: unknown = await step(() => module.archiveRead(jobId, index));
    if (!isRecord(piece) || !isTextWithin(piece.text, 0, LONGEST_READ) || typeof piece.done !== 'boolean') break;
    const { text } = piece;
    await step(() => reader.push(text));
    if (piece.done) return reader.finish();
  }
  throw new Error(UNREADABLE_HISTORY);
}

function sealedBox(text: string, parsed: unknown): SealedBox {
  const box = parsed ?? quickBox(text) ?? parseHistoryText(text);
  if (
    !isRecord(box) ||
    !isHex(box.nonce, 48) ||
    typeof box.ciphertext !== 'string' ||
    box.ciphertext.length % 2 !== 0 ||
    !isHex(box.ciphertext.slice(0, TAG_LENGTH), TAG_LENGTH)
  ) {
    throw new Error(UNREADABLE_HISTORY);
  }
  return box as SealedBox;
}

/**
 * The box in a text of the usual form, without the long halt of parsing it. What stands between the quotes is not looked
 * at: anything but hex fails on the other side.
 */
function quickBox(text: string): SealedBox | undefined {
  const start = /^\{"nonce":"([0-9a-f]{48})","ciphertext":"/.exec(text);
  if (!start || !text.endsWith('"}')) return undefined;
  return { nonce: start[1]!, ciphertext: text.slice(start[0].length, -2) };
}
