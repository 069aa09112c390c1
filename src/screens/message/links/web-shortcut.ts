/*
 * Finds the one web address in a shortcut file. Name and type decide the form, the bytes become
 * text, and the search for that form yields a candidate, which goes through `safeWebUrl` before it
 * is returned. Malformed content, or two addresses where one is expected, gives `undefined`.
 * `ENTRY` is sticky and keeps its place in `lastIndex`, so that has to be set before each search.
 */
import type { Attachment } from '@/core/formats/attachment';
import { safeWebUrl, standaloneWebUrl } from './safe-web-url';

type FileNames = Pick<Attachment, 'name' | 'mime'>;
type ShortcutKind = 'url' | 'webloc' | 'uri-list' | 'plain';

export const WEB_SHORTCUT_MAX_BYTES = 65_536;
const MOST_LINES = 256;
const MOST_ENTRIES = 32;

const URL_TYPES = [
  'application/internet-shortcut',
  'application/x-internet-shortcut',
  'application/vnd.microsoft.internet-shortcut',
  'application/x-url',
  'text/x-url',
];
const WEBLOC_TYPES = ['application/x-webloc', 'application/x-apple-webloc', 'text/webloc'];
/**
 * The pair comes first, or a Windows line end would count as two lines.
 */
const LINE_END = /\r\n|\n|\r/;
/**
 * Control characters except tab, line feed and carriage return, which a text file may hold.
 */
const FORBIDDEN = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/;

/** Whether a file calls itself a shortcut to a web address, as desktops make them. */
export function isWebShortcut(file: FileNames): boolean {
  return shortcutKind(file) !== undefined;
}

/** The address in such a file, if the app may open it. */
export function legacyWebShortcut(content: Uint8Array, file: FileNames): string | undefined {
  const kind = shortcutKind(file);
  if (!kind || !content.length || content.length > WEB_SHORTCUT_MAX_BYTES) return undefined;
  const text = decoded(content)?.replace(/^\ufeff/, '');
  if (text === undefined || FORBIDDEN.test(text)) return undefined;
  if (kind === 'uri-list') return safeWebUrl(onlyAddress(text));
  // A file may hold nothing but the address, whatever its ending says, so that is tried before the
  // format of its kind.
  const whole = standaloneWebUrl(text);
  if (whole || kind === 'plain') return whole;
  return standaloneWebUrl(kind === 'url' ? iniAddress(text) : plistAddress(text));
}

function shortcutKind({ name, mime }: FileNames): ShortcutKind | undefined {
  // The name is looked at before the type within each kind, and "url" before "webloc": "a.url"
  // sent as text/webloc is still read as "url".
  const type = mime.split(';', 1)[0]!.trim().toLowerCase();
  if (/\.url$/i.test(name) || URL_TYPES.includes(type)) return 'url';
  if (/\.webloc$/i.test(name) || WEBLOC_TYPES.includes(type)) return 'webloc';
  if (type === 'text/uri-list') return 'uri-list';
  return name === 'URL' && type === 'application/octet-stream' ? 'plain' : undefined;
}

/** UTF-16 with its mark, or UTF-8; nothing for what is neither. */
function decoded(content: Uint8Array): string | undefined {
  // The first two bytes as one number: FF FE gives 0xfffe, which means that the low byte comes
  // first, and FE FF gives 0xfeff. A lone byte gets a zero beside it and goes to UTF-8.
  const mark = (content[0]! << 8) | (content[1] ?? 0);
  if (mark !== 0xfffe && mark !== 0xfeff) {
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(content);
    } catch {
      return undefined;
    }
  }
  if (content.length % 2) return undefined;
  // The array may be a window on a larger buffer, so its offset has to go along.
  const view = new DataView(content.buffer, content.byteOffset, content.length);
  let text = '';
  for (let at = 2; at < content.length; at += 2) text += String.fromCharCode(view.getUint16(at, mark === 0xfffe));
  // With the `u` flag a proper surrogate pair is one character and passes; only a half without its
  // partner matches.
  return /\p{Cs}/u.test(text) ? undefined : text;
}

/** The only line of a list that is neither empty nor a comment. */
function onlyAddress(text: string): string | undefined {
  let address: string | undefined;
  // A file may have 30,000 lines: it is left at the second address.
  for (const [line] of text.matchAll(/[^\r\n]+/g)) {
    const entry = line.trim();
    if (!entry || entry.startsWith('#')) continue;
    if (address !== undefined) return undefined;
    address = entry;
  }
  return address;
}

/** `URL=…` in the section [InternetShortcut]. */
function iniAddress(text: string): string | undefined {
  // One line more than allowed is split off, so that 257 tells a file that is too long from one of
  // exactly 256.
  const lines = text.split(LINE_END, MOST_LINES + 1);
  if (lines.length > MOST_LINES) return undefined;
  const addresses: string[] = [];
  let section = '';
  for (const line of lines.map(line => line.trim())) {
    const opened = /^\[([^\]]+)\]$/.exec(line)?.[1];
    if (opened) section = opened.trim().toLowerCase();
    const address = /^URL\s*=(.*)/is.exec(line)?.[1];
    if (address !== undefined && section === 'internetshortcut') addresses.push(address.trim());
  }
  // Two addresses are refused even when they are equal: nothing tells which one is meant.
  return addresses.length === 1 ? addresses[0] : undefined;
}

const DECLARATION = /^<\?xml\s[^?]*\?>\s*/;
const DOCUMENT_TYPE =
  /^<!DOCTYPE\s+plist\s+PUBLIC\s+(["'])-\/\/Apple\/\/DTD PLIST 1\.0\/\/EN\1\s+(["'])https?:\/\/www\.apple\.com\/DTDs\/PropertyList-1\.0\.dtd\2\s*>\s*/;
const START = /^<plist(?:\s+version\s*=\s*(["'])1\.0\1)?\s*>\s*<dict>/;
/**
 * Sticky, so an entry must begin exactly where the last one ended. With a plain search, unknown
 * elements between entries would be skipped unnoticed.
 */
const ENTRY = /\s*<key>([^<]*)<\/key>\s*<string>([^<]*)<\/string>/y;

/** The entry "URL" of a property list that holds texts alone. */
function plistAddress(text: string): string | undefined {
  // Each pattern is tied to the start of the text, so the order counts: a comment may stand
  // between the declaration and the document type, and must be gone before the latter is looked
  // for.
  const list = withoutComments(text.trim().replace(DECLARATION, '')).trim().replace(DOCUMENT_TYPE, '');
  const start = START.exec(list)?.[0];
  const entries = start && withoutEnd(withoutEnd(list.slice(start.length), '</plist>'), '</dict>');
  if (entries === undefined) return undefined;
  const addresses: string[] = [];
  let end = 0;
  for (let count = 0; entries.slice(end).trim(); count++) {
    ENTRY.lastIndex = end;
    const entry = ENTRY.exec(entries);
    const [key, value] = [xmlText(entry?.[1]), xmlText(entry?.[2])];
    // Leaves at once when no entry matched. A failed match sets `lastIndex` back to 0, and the
    // loop would begin again from the front. A 33rd entry ends it too.
    if (key === undefined || value === undefined || count === MOST_ENTRIES) return undefined;
    if (key.trim() === 'URL') addresses.push(value);
    end = ENTRY.lastIndex;
  }
  return addresses.length === 1 ? addresses[0] : undefined;
}

/** Looks for each end once: a regular expression would take seconds for a file that was made for that. */
function withoutComments(text: string): string {
  let rest = '';
  let at = 0;
  for (;;) {
    const start = text.indexOf('<!--', at);
    // Searches behind the four opening characters, so that the dashes of "<!-->" don't close their
    // own comment. One that is never closed stays in the text, and the patterns after it refuse
    // the file.
    const end = start < 0 ? -1 : text.indexOf('-->', start + 4);
    if (end < 0) return rest + text.slice(at);
    rest += text.slice(at, start);
    at = end + 3;
  }
}

function withoutEnd(text: string | undefined, end: string): string | undefined {
  return text?.endsWith(end) ? text.slice(0, -end.length).trimEnd() : undefined;
}

const NAMED: { readonly [name: string]: string } = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function xmlText(text: string | undefined): string | undefined {
  let isSound = text !== undefined;
  // The semicolon is optional here so that a bare "&" is matched as well, and then makes the text
  // unsound.
  const plain = text?.replace(/&([^;]*);?/g, (reference, name: string) => {
    const [, hex, decimal] = /^#(?:x([0-9a-f]{1,6})|([0-9]{1,7}))$/i.exec(name) ?? [];
    // An unknown name gives NaN, which fails the comparison below. "#x64" gives 100, the letter
    // "d"; halves of surrogate pairs and numbers above 0x10ffff are no characters.
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    const isCharacter = code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
    const sign = Object.hasOwn(NAMED, name) ? NAMED[name] : isCharacter ? String.fromCodePoint(code) : undefined;
    if (sign === undefined || !reference.endsWith(';')) isSound = false;
    return sign ?? '';
  });
  return isSound ? plain : undefined;
}
