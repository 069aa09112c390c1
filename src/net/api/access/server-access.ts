import { isHex, isRecord } from '@/basics/record-checks';
import { asciiHost } from './ascii-host';

/** How a profile reaches its server. The token, of which there is at most one, is used once and never stored. */
export type ServerAccess = {
  url: string;
  invite?: string;
  enrollment?: string;
  owner?: true;
};

const LONGEST_LINK = 8000;

/** The one form of a server's address under which its token and settings are kept. */
export function serverOrigin(address: string): string {
  const url = new URL(address.trim());
  if (!isBareOrigin(url) || !isSafeScheme(url)) {
    throw new Error('Нужен HTTPS-адрес сервера без дополнительных параметров.');
  }
  return url.origin.replace(url.hostname, asciiHost(url.hostname));
}

export function isBareOrigin(url: URL): boolean {
  return !url.username && !url.password && !url.search && !url.hash && url.pathname === '/';
}

/** Plain http only ever leaves for this very machine. */
export function isSafeScheme(url: URL): boolean {
  return url.protocol === 'https:' || (url.protocol === 'http:' && /^(127\.0\.0\.1|localhost)$/.test(url.hostname));
}

export function checkAccess(value: unknown): ServerAccess {
  if (!isRecord(value) || typeof value.url !== 'string') throw damagedAccess();
  const { url, invite, enrollment, owner } = value;
  if (invite !== undefined && (enrollment !== undefined || !isHex(invite, 64))) throw damagedAccess();
  if (enrollment !== undefined && !isHex(enrollment, 64)) throw damagedAccess();
  return {
    url: serverOrigin(url),
    ...(invite !== undefined && { invite }),
    ...(enrollment !== undefined && { enrollment }),
    ...(enrollment !== undefined && owner === true && { owner }),
  };
}

function damagedAccess(): Error {
  return new Error('Личная ссылка повреждена. Откройте её целиком.');
}

/** Reads a personal connection link, as the server's operators hand them out. */
export function parseAccessLink(link: string): ServerAccess {
  try {
    if (link.length > LONGEST_LINK) throw new Error('too long');
    const { hash } = new URL(link.trim());
    if (!hash.startsWith('#access=')) throw new Error('no access link');
    return checkAccess(JSON.parse(decodeURIComponent(hash.slice('#access='.length))));
  } catch {
    throw new Error('Нужна личная ссылка подключения целиком, из сообщения о настройке «RUVI».');
  }
}
