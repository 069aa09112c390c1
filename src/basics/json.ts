import { isRecord, type UnknownRecord } from './record-checks';

/** What a JSON text says; nothing for any other. The parser's own failure would quote the text, and with it perhaps a key. */
export function parseJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '');
  } catch {
    return undefined;
  }
}

/** The record that a JSON text holds; nothing for any other. */
export function parseJsonRecord(text: string | null): UnknownRecord | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}
