import { FILE_PART_BINARY_TYPE, GROUP_FILE_PART_UPLOAD_TYPE } from '@/core/formats/file-part-batch';
import { MEDIA_V2_BINARY_TYPE } from '../frames/media-v2-records';
import type { RequestBody } from './request';

/** Replies that come as a frame of bytes. */
export type FrameRead = 'file parts' | 'file part' | 'secure file part' | 'segments';

const TRANSFER = /\/files\/(parts|part|read|start)(\?|$)/;
const SEGMENT_TRANSFER = /^\/api\/media-v2\/(start|segments|finalize)(\?|$)/;
const PART_READ = /\/files\/(parts|part|read)\?|^\/api\/media-v2\/segments\?/;
const STATUS_READ = /^\/api\/(files|media-v2)\/status\?/;
const GROUP_PARTS = '/api/groups/history/files/parts';

/** Writes towards one contact, which name the pairing that they were made in. */
const PAIR_BOUND = new Set([
  '/api/envelope',
  '/api/files/start',
  '/api/media-v2/start',
  '/api/calls/claim',
  '/api/social/wish',
  '/api/social/session/create',
  '/api/social/support/create',
]);

/** A server that takes longer than this for an ordinary request counts as gone. */
export const DEFAULT_TIMEOUT = 12_000;
const MEDIA_TIMEOUT = 90_000;
export const LONGEST_FILE_READ = 30 * 60_000;
const LONG_TIMEOUTS = new Map([
  ['/api/admin/apple/release', 75_000],
  ['/api/admin/apple/release/activate', 135_000],
  ['/api/admin/email-sender', 30_000],
  ['/api/groups/send', 180_000],
  ['/api/groups/history/send', 180_000],
]);
const LARGE_APPEND = 65_536;

/** A transfer that holds one of the few places for such. */
export function takesMediaSlot(path: string): boolean {
  return TRANSFER.test(path) || SEGMENT_TRANSFER.test(path);
}

export function isMediaRequest(path: string): boolean {
  return TRANSFER.test(path) || path.startsWith('/api/media-v2/');
}

export const isPartRead = (path: string): boolean => PART_READ.test(path);
export const isStatusRead = (path: string): boolean => STATUS_READ.test(path);
export const isFileStatusRead = (path: string): boolean => path.startsWith('/api/files/status?');
/** A file of any size in one reply: it may take as long as it moves. */
export const isWholeFile = (path: string): boolean => path.startsWith('/api/admin/help/file?');
export const isPairBoundWrite = (path: string): boolean => PAIR_BOUND.has(path);

export function frameRead(path: string): FrameRead | undefined {
  if (/^\/api\/(groups\/history\/)?files\/parts\?/.test(path)) return 'file parts';
  if (/^\/api\/(groups\/history\/)?files\/part\?/.test(path)) return 'file part';
  if (path.startsWith('/api/secure-messaging/v3/files/read?')) return 'secure file part';
  return path.startsWith('/api/media-v2/segments?') ? 'segments' : undefined;
}

/** How long one try may take. */
export function timeoutOf(path: string, body: RequestBody | undefined): number {
  if (isMediaRequest(path) || isLargeAppend(path, body)) return MEDIA_TIMEOUT;
  return LONG_TIMEOUTS.get(path) ?? DEFAULT_TIMEOUT;
}

function isLargeAppend(path: string, body: RequestBody | undefined): boolean {
  if (path !== '/api/secure-messaging/v3/append' || !body || !('payload' in body)) return false;
  return typeof body.payload === 'string' && body.payload.length > LARGE_APPEND;
}

export function isGroupPartUpload(path: string, body: RequestBody | undefined): body is Uint8Array<ArrayBuffer> {
  return path === GROUP_PARTS && body instanceof Uint8Array;
}

export function uploadType(path: string, body: Uint8Array): string {
  if (path === '/api/media-v2/segments') return MEDIA_V2_BINARY_TYPE;
  const parts = body[6] ?? 0;
  return path === GROUP_PARTS && parts > 2 ? GROUP_FILE_PART_UPLOAD_TYPE : FILE_PART_BINARY_TYPE;
}
