import { isExactRecord, isIntegerWithin, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';

/** A personal chat and the letters are lists of messages, a group is a record with a list `messages`. */
export type HistoryKind = 'personal' | 'group' | 'social';

/** Something that was taken out of a history, with the way back to its place. */
export type MovedRow = {
  path: (string | number)[];
  /** Names the message that the path runs through, so that no other message gets its keys. */
  anchor?: string;
  value: unknown;
};

export const UNREADABLE_HISTORY = 'Не удалось прочитать локальную историю. Данные сохранены.';

const KEY_MEMBERS: ReadonlySet<string> = new Set([
  'secureMedia',
  'payloadKey',
  'secretKey',
  'historyKey',
  'privateKey',
]);

const MOST_VALUES = 400_000;
const MOST_STEPS = 64;
const LONGEST_STEP = 256;
const MOST_ROWS = 20_000;
const MOST_ROWS_PER_MESSAGE = 16;

/**
 * Takes all key material out of a history: where it stood, `plain` has null. `value` stays as it is, and `plain` shares
 * with it whatever holds no keys. With `refuse`, any key material is a failure.
 */
export function protect(value: unknown, kind: HistoryKind, refuse: boolean): { plain: unknown; rows: MovedRow[] } {
  const path: (string | number)[] = [];
  const rows: MovedRow[] = [];
  const messages = messagesOf(value, kind);
  /** The value itself is the first one. */
  let visited = 1;

  /** What is kept of a value, to which `step` leads. */
  function visit(node: unknown, step: string | number): unknown {
    if (++visited > MOST_VALUES || path.length >= MOST_STEPS) throw unreadable();
    // Most are texts and numbers.
    if (typeof node !== 'object' || node === null) return node;
    path.push(step);
    const kept = visitMembers(node);
    path.pop();
    return kept;
  }

  const visitMembers = (node: object) => (Array.isArray(node) ? visitList(node) : visitRecord(node as UnknownRecord));

  function visitList(list: readonly unknown[]): readonly unknown[] {
    let copy: unknown[] | undefined;
    const isHistory = list === messages && kind !== 'social';
    for (let index = 0; index < list.length; index++) {
      // A long chat is no reason to refuse it: what is bounded there is each message.
      if (isHistory) visited = 0;
      const kept = visit(list[index], index);
      if (kept !== list[index]) {
        copy ??= list.slice();
        copy[index] = kept;
      }
    }
    return copy ?? list;
  }

  function visitRecord(record: UnknownRecord): UnknownRecord {
    let copy: Record<string, unknown> | undefined;
    for (const name of Object.keys(record)) {
      const member = record[name];
      if (member === undefined) continue;
      const kept = isKeyMaterial(name, member) ? take(member, name) : visit(member, name);
      if (kept !== member) {
        copy ??= { ...record };
        copy[name] = kept;
      }
    }
    return copy ?? record;
  }

  function isKeyMaterial(name: string, member: unknown): boolean {
    if (member === null) return false;
    if (KEY_MEMBERS.has(name)) return true;
    // The control messages that a group has yet to send are secret as a whole.
    return kind === 'group' && path.length === 0 && name === 'controls' && Array.isArray(member) && member.length > 0;
  }

  function take(member: unknown, name: string): null {
    const way = [...path, name];
    // `restore` refuses such a path: written all the same, the history could never be read again.
    if (refuse || !isPath(way)) throw unreadable();
    const message = anchor(value, way, kind);
    rows.push({ path: way, ...(message === undefined ? {} : { anchor: message }), value: member });
    return null;
  }

  const plain = visitMembers(value as object);
  if (rows.length > mostRows(value, kind)) throw unreadable();
  return { plain, rows };
}

/** Puts the rows of `protect` back into `value`, which it changes. */
export function restore(value: unknown, rows: unknown, kind: HistoryKind): void {
  if (!Array.isArray(rows) || rows.length > mostRows(value, kind)) throw unreadable();
  const seen = new Set<string>();
  for (const row of rows) {
    if (!isExactRecord(row, ['path', 'value'], ['anchor']) || !isPath(row.path)) throw unreadable();
    const { path } = row;
    const name = JSON.stringify(path);
    if (seen.has(name) || row.anchor !== anchor(value, path, kind)) throw unreadable();
    seen.add(name);

    const last = path.at(-1)!;
    let place: unknown = value;
    for (const step of path.slice(0, -1)) place = ownMember(place, step);
    if (ownMember(place, last) !== null) throw unreadable();
    (place as Record<string | number, unknown>)[last] = row.value;
  }
}

/** The message that a path runs through, as text; nothing for a path beside the messages. */
function anchor(value: unknown, path: readonly (string | number)[], kind: HistoryKind): string | undefined {
  const index = kind !== 'group' ? path[0] : path[0] === 'messages' ? path[1] : undefined;
  if (typeof index !== 'number') return undefined;
  const message = messagesOf(value, kind)[index];
  if (!isRecord(message) || typeof message.id !== 'string' || (message.from !== 'me' && message.from !== 'peer')) {
    throw unreadable();
  }
  return JSON.stringify([message.from, message.author ?? '', message.id]);
}

function messagesOf(value: unknown, kind: HistoryKind): readonly unknown[] {
  return (kind === 'group' ? (value as UnknownRecord).messages : value) as readonly unknown[];
}

function ownMember(place: unknown, step: string | number): unknown {
  if (typeof place !== 'object' || place === null || !Object.hasOwn(place, step)) throw unreadable();
  return (place as Record<string | number, unknown>)[step];
}

function isPath(path: unknown): path is (string | number)[] {
  return (
    Array.isArray(path) &&
    path.length >= 1 &&
    path.length <= MOST_STEPS &&
    path.every(step => isTextWithin(step, 0, LONGEST_STEP) || isIntegerWithin(step, 0))
  );
}

function mostRows(value: unknown, kind: HistoryKind): number {
  return kind === 'social' ? MOST_ROWS : mostRowsOfChat(messagesOf(value, kind).length);
}

/** How many rows the side record of so many messages may have. One with more can't be read again. */
export function mostRowsOfChat(messages: number): number {
  return Math.max(MOST_ROWS, MOST_ROWS_PER_MESSAGE * messages);
}

function unreadable(): Error {
  return new Error(UNREADABLE_HISTORY);
}
