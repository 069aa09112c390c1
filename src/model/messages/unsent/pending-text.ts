import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocalSerialized, encryptLocalSerialized } from '@/core/crypto/local-sealing';
import { randomBytes } from '@/platform/random';

/**
 * A text that was sent from the composer and may not be in the history yet. `binding` names the state of the chat in which
 * it was sent, `stamp` the draft that it was, `row` the message as the chat will store it: its other members are the chat's.
 */
export type PendingText = { binding: string; stamp?: string; row: { id: string } };

/** Changes the record of one chat in the order of that chat's other writes. Null stands for no record. */
export type ChangePendingTexts = (update: (stored: string | null) => string | null) => Promise<void>;

const MOST_STORED = 512_000;
const SUFFIX = ':pending';
const UNSAVED =
  'Не удалось сохранить сообщение. Освободите место на устройстве и отправьте ещё раз, не закрывая приложение.';

/** The pending texts of a chat lie beside its draft. */
export function pendingTextKey(draftKey: string): string {
  return draftKey + SUFFIX;
}

export function isPendingTextKey(key: string): boolean {
  return key.endsWith(SUFFIX);
}

/** The JSON text of such a record, or of a draft. What an earlier version has stored has no seal. */
export function openUnsent(stored: string | null, identity: Identity): string | null {
  return stored?.startsWith('{"nonce":') ? decryptLocalSerialized(stored, identity) : stored;
}

/** Makes a change of the record one of what is stored. */
export function sealedPendingTexts(
  identity: Identity,
  change: (texts: string | null) => string | null,
): (stored: string | null) => string | null {
  return stored => {
    const before = openUnsent(stored, identity);
    const after = change(before);
    if (after === before) return stored;
    return after && encryptLocalSerialized(after, identity, randomBytes);
  };
}

export function readComposerTextRecovery(stored: string | null): PendingText[] {
  const entries: unknown = stored === null ? [] : JSON.parse(stored);
  if (!Array.isArray(entries) || !entries.every(isPendingText)) {
    throw new Error('Не удалось прочитать черновик. Сохранённые данные не удалены.');
  }
  return entries;
}

function isPendingText(value: unknown): value is PendingText {
  return (
    isRecord(value) &&
    isTextWithin(value.binding, 0, 64) &&
    (value.stamp === undefined || isTextWithin(value.stamp, 0, 96)) &&
    isRecord(value.row) &&
    isHex(value.row.id, 32)
  );
}

/** Keeps a message safe until the history has it. The same message is kept once. */
export async function preserveComposerText(
  change: ChangePendingTexts,
  binding: string,
  row: { id: string },
  stamp?: string,
): Promise<void> {
  let isWriting = false;
  try {
    await change(stored => {
      const entries = readComposerTextRecovery(stored);
      if (entries.some(entry => entry.binding === binding && entry.row.id === row.id)) return stored;
      const text = JSON.stringify([...entries, { binding, stamp, row }]);
      if (text.length > MOST_STORED) throw new Error('Не удалось сохранить сообщение.');
      isWriting = true;
      return text;
    });
  } catch (failure) {
    // No later start would find it: the user has to know.
    throw isWriting ? new Error(UNSAVED) : failure;
  }
}

/** Forgets one message, or all that have one of these bindings. */
export function removeComposerText(
  change: ChangePendingTexts,
  bindings: readonly string[],
  id?: string,
): Promise<void> {
  return change(stored => {
    const entries = readComposerTextRecovery(stored);
    const rest = entries.filter(
      entry => !bindings.includes(entry.binding) || (id !== undefined && entry.row.id !== id),
    );
    if (rest.length === entries.length) return stored;
    return rest.length ? JSON.stringify(rest) : null;
  });
}
