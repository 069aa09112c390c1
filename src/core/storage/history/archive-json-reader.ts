import { isRecord } from '@/basics/record-checks';

/** Reads a JSON text that arrives in pieces, so that a long one never keeps the script thread for long. */
export type ArchiveJsonReader = {
  /** Calls `check` while it works: what that throws ends the reading. */
  push(piece: string): Promise<void>;
  /** The value of all pieces. Fails when they are no JSON text. */
  finish(): unknown;
};

const BATCH_LENGTH = 65_536;

const QUOTE = 0x22;
const COMMA = 0x2c;
const BACKSLASH = 0x5c;
const OPENING = { list: 0x5b, record: 0x7b };
const CLOSING = { list: 0x5d, record: 0x7d };

/**
 * What makes such texts long is a list: the text itself, or a member of the record that it is. The elements of these
 * lists are parsed in batches as they arrive, and the frame around them at the end. In the frame each list has its
 * number for an element, which leads back to what was read.
 */
export function createArchiveJsonReader(check: () => void): ArchiveJsonReader {
  const lists: unknown[][] = [];
  const frame: string[] = [];
  let batch: string[] = [];
  let batchLength = 0;
  let depth = 0;
  let isRecordText = false;
  /** The depth of the elements of the list that is being read; 0 between lists. */
  let listDepth = 0;
  let inString = false;
  let escaped = false;

  function keep(text: string) {
    if (listDepth === 0) {
      frame.push(text);
    } else {
      batch.push(text);
      batchLength += text.length;
    }
  }

  function parseBatch(isLast: boolean) {
    check();
    const list = lists.at(-1)!;
    const elements: unknown[] = JSON.parse(`[${batch.join('')}]`);
    // Only a list without any comma may have nothing in it.
    if (elements.length === 0 && !(isLast && list.length === 0)) throw new SyntaxError('Unexpected comma');
    for (const element of elements) list.push(element);
    batch = [];
    batchLength = 0;
  }

  async function push(piece: string) {
    check();
    let start = 0;
    for (let at = 0; at < piece.length; at++) {
      const code = piece.charCodeAt(at);
      if (inString) {
        if (escaped) escaped = false;
        else if (code === BACKSLASH) escaped = true;
        else if (code === QUOTE) inString = false;
      } else if (code === QUOTE) {
        inString = true;
      } else if (code === OPENING.list || code === OPENING.record) {
        depth++;
        if (depth === 1) isRecordText = code === OPENING.record;
        if (code === OPENING.list && listDepth === 0 && depth === (isRecordText ? 2 : 1)) {
          keep(`${piece.slice(start, at + 1)}${lists.length}`);
          start = at + 1;
          listDepth = depth;
          lists.push([]);
        }
      } else if (code === CLOSING.list || code === CLOSING.record) {
        if (listDepth > 0 && depth === listDepth) {
          keep(piece.slice(start, at));
          start = at;
          parseBatch(true);
          listDepth = 0;
        }
        depth--;
      } else if (code === COMMA && listDepth > 0 && depth === listDepth && batchLength + at - start >= BATCH_LENGTH) {
        keep(piece.slice(start, at));
        start = at + 1;
        parseBatch(false);
      }
    }
    keep(piece.slice(start));
  }

  function finish(): unknown {
    const value: unknown = JSON.parse(frame.join(''));
    if (Array.isArray(value)) return lists[value[0]];
    if (isRecord(value)) {
      const record = value as Record<string, unknown>;
      for (const [name, member] of Object.entries(record)) {
        if (Array.isArray(member)) record[name] = lists[member[0]];
      }
    }
    return value;
  }

  return { push, finish };
}
