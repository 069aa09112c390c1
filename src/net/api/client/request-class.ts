import { FILE_PART_BINARY_TYPE, GROUP_FILE_PART_UPLOAD_TYPE } from '@/core/formats/file-part-batch';
import { MEDIA_V2_BINARY_TYPE } from '../frames/media-v2-records';
import type { RequestBody } from './request';

/** Replies that come as a frame of bytes. */
export type FrameRead = 'file parts' | 'file part' | 'secure file part' | 'segments';

const TRANSFER = /\/files\/(parts|part|read|start)(\?|$)/;
const SEGMENT_TRANSFER = /^\/api\/media-v2\/(start|segments|finalize)(\?|$)/;
const PART_READ = /\/files\/(parts|part|read)\?|^\/api\/media-v2\/segments\?/;
const STATUS_READ = /^\/api\/(files|media-v2)\/status\?/;
export const GROUP_PARTS = '/api/groups/history/files/parts';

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
/** The list of many common chats, where the network carries next to nothing. */
const LONGEST_LIST_READ = 10 * 60_000;
const LONGEST_FILE_READ = 30 * 60_000;
const LONG_TIMEOUTS = new Map([
  ['/api/admin/apple/release', 75_000],
  ['/api/admin/apple/release/activate', 135_000],
  ['/api/admin/email-sender', 30_000],
  ['/api/groups/send', 180_000],
  ['/api/groups/history/send', 180_000],
]);
/** Characters of a request that takes its time to leave: it carries a recording or a picture. */
const LONG_REQUEST = 65_536;
/** So many of them leave in a millisecond where the network is slow. */
const SLOW_PACE = 16;

/** Replies with pictures or recordings in them: lists, and groups with the photos of their members. */
const LONG_REPLY =
  /^\/api\/(inbox|secure-messaging\/v3\/(stream|bootstrap\/inbox)|stories|together\/ideas|contacts\/profiles|groups(\/((profile-)?cover|wallpaper|(together\/)?create|update|members\/(add|remove)|member-role|leave|delete|history(\/(inbox|delivery-snapshot))?))?)(\?|$)/;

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
/** A file of any size in one reply. */
export const isWholeFile = (path: string): boolean => path.startsWith('/api/admin/help/file?');
/** How long a long reply may take in all, as long as it moves. Nothing for all others. */
export function longestRead(path: string): number | undefined {
  if (isWholeFile(path)) return LONGEST_FILE_READ;
  return LONG_REPLY.test(path) ? LONGEST_LIST_READ : undefined;
}
export const isPairBoundWrite = (path: string): boolean => PAIR_BOUND.has(path);

export function frameRead(path: string): FrameRead | undefined {
  if (/^\/api\/(groups\/history\/)?files\/parts\?/.test(path)) return 'file parts';
  if (/^\/api\/(groups\/history\/)?files\/part\?/.test(path)) return 'file part';
  if (path.startsWith('/api/secure-messaging/v3/files/read?')) return 'secure file part';
  return path.startsWith('/api/media-v2/segments?') ? 'segments' : undefined;
}

/** How long one try may take. `length` is that of the request's content. */
export function timeoutOf(path: string, length: number): number {
  if (isMediaRequest(path)) return MEDIA_TIMEOUT;
  const usual = length > LONG_REQUEST ? Math.max(MEDIA_TIMEOUT, length / SLOW_PACE) : DEFAULT_TIMEOUT;
  return LONG_TIMEOUTS.get(path) ?? usual;
}

export function isGroupPartUpload(path: string, body: RequestBody | undefined): body is Uint8Array<ArrayBuffer> {
  return path === GROUP_PARTS && body instanceof Uint8Array;
}

export function uploadType(path: string, body: Uint8Array): string {
  if (path === '/api/media-v2/segments') return MEDIA_V2_BINARY_TYPE;
  const parts = body[6] ?? 0;
  return path === GROUP_PARTS && parts > 2 ? GROUP_FILE_PART_UPLOAD_TYPE : FILE_PART_BINARY_TYPE;
}
