/** Characters of an address, and UTF-16 code units everywhere here. */
export const WEB_URL_MAX_LENGTH = 8192;

const SPACE_AROUND = 32;
// Controls, and characters that show nothing or turn the writing around: an address must be what it looks like.
const HIDDEN = String.raw`\x00-\x1f\x7f-\x9f\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff`;
const FORBIDDEN = new RegExp(String.raw`[ "<>\\${'`'}${HIDDEN}]`);
const FORBIDDEN_INSIDE = new RegExp(`[${HIDDEN}]`);
/** One character as it is written in an address. What else follows a "%" shows as it stands there, and may be in an old encoding. */
const ENCODED =
  /%[0-7][\da-f]|%[cd][\da-f]%[89ab][\da-f]|%e[\da-f](?:%[89ab][\da-f]){2}|%f[0-4](?:%[89ab][\da-f]){3}/gi;
/** A host without a user name or password before it, and without an empty port behind it. */
const AUTHORITY = /^https?:\/\/[^/?#@]*[^/?#@:](?=[/?#]|$)/i;

function hides(character: string): boolean {
  try {
    return FORBIDDEN_INSIDE.test(decodeURIComponent(character));
  } catch {
    return false;
  }
}

/** The address as a browser writes it, if the app may open it. */
export function safeWebUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > WEB_URL_MAX_LENGTH) return undefined;
  if (!AUTHORITY.test(value) || FORBIDDEN.test(value)) return undefined;
  try {
    if (value.match(ENCODED)?.some(hides)) return undefined;
    const { protocol, hostname, username, password, port, href } = new URL(value);
    const isWeb = protocol === 'https:' || protocol === 'http:';
    const isSafe = isWeb && hostname && !username && !password && port !== '0' && href.length <= WEB_URL_MAX_LENGTH;
    return isSafe ? href : undefined;
  } catch {
    return undefined;
  }
}

/** The same for an address with blanks around it. */
export function standaloneWebUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > WEB_URL_MAX_LENGTH + SPACE_AROUND) return undefined;
  return safeWebUrl(value.trim());
}
