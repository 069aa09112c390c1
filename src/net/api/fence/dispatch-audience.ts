/*
 * Works out from a request's path and body whom an ordinary write addresses, so that the guard can
 * put the answer to the fence. Recipients named in the body are read from it; the later parts and
 * the commit of an upload carry only an id or raw bytes, so theirs come from what the client
 * remembered earlier. The form of a key isn't checked here: values go on as they stand, and the
 * fence validates them.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { RequestBody } from '../client/request';
import { GROUP_PARTS } from '../client/request-class';
import type { ServerClient } from '../client/server-client';
import type { LegacyWriteContext } from './legacy-write-context';

const FILE_PARTS = new Set(['/api/files/part', '/api/files/parts', '/api/files/announce']);
const STORY_WRITES = new Set(['/api/stories/files/part', '/api/stories/commit']);
const GROUP_WRITE = /^\/api\/groups\/(send|history\/send|(history\/)?files\/(start|part|parts))$/;

/** Under which key of the client's memory an upload stands. */
export const fileUploadKey = (id: unknown): string => String(id);
/**
 * The prefix keeps a story and a file with the same id apart: for the id `ab` the keys are
 * `story:ab` and `ab`.
 */
export const storyUploadKey = (id: unknown): string => `story:${id}`;

/** Whom a write to this path addresses. "unknown" when the client never learnt it, and nothing for a path that isn't guarded. */
export function audienceOf(
  client: ServerClient,
  path: string,
  body: RequestBody,
): LegacyWriteContext | 'unknown' | undefined {
  const bytes = body instanceof Uint8Array ? body : undefined;
  const fields: UnknownRecord = isRecord(body) && !bytes ? body : {};

  if (path === '/api/envelope' || path === '/api/files/start') {
    return { kind: 'peer', peer: fields.recipient as string };
  }
  if (FILE_PARTS.has(path)) {
    const known = bytes ? client.legacyBinaryContext.get(bytes) : client.legacyUploads.get(fileUploadKey(fields.id));
    return known ?? 'unknown';
  }
  // Bytes have no fields, so the general group rule below would find no groupId in them. The
  // lookup goes by the array object itself: a copy of the same bytes finds nothing and throws.
  if (path === GROUP_PARTS && bytes) {
    const context = client.legacyBinaryContext.get(bytes);
    if (context?.kind !== 'group') throw new Error('Неверный адрес общего файла.');
    return context;
  }
  if (GROUP_WRITE.test(path)) {
    const recipients = groupRecipients(fields);
    // Unknown recipients are left out rather than given as an empty list. The fence lets any
    // secure chat block a missing list, while an empty one passes for a group that isn't fenced.
    return { kind: 'group', groupId: fields.groupId as string, ...(recipients && { recipients }) };
  }
  if (path === '/api/admin/broadcast/send') {
    return { kind: 'audience', recipients: membersOf(fields.deliveries, 'recipient') };
  }
  if (path === '/api/stories/files/start') {
    return { kind: 'audience', recipients: membersOf(fields.recipients, 'peer') };
  }
  if (STORY_WRITES.has(path)) return client.legacyUploads.get(storyUploadKey(fields.id)) ?? 'unknown';
  return undefined;
}

function groupRecipients({ recipient, capsules, deliveries }: UnknownRecord): string[] | undefined {
  if (recipient !== undefined) return [recipient as string];
  const addressed = capsules ?? deliveries;
  return addressed === undefined ? undefined : membersOf(addressed, 'recipient');
}

/** One key for each entry, as it stands: the fence refuses what is none. */
function membersOf(list: unknown, member: 'recipient' | 'peer'): string[] {
  if (!Array.isArray(list)) throw new Error('INVALID_LEGACY_AUDIENCE');
  return list.map(entry => (isRecord(entry) ? entry[member] : undefined) as string);
}
