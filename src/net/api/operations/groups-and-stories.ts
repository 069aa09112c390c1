/*
 * Turns calls about groups, stories and complaints into requests of the ServerClient that each
 * method takes as `this`. Methods that accept a ready path hold it to a prefix before anything is
 * sent, and a group upload that begins a file goes through `mediaStartRequest` instead of the
 * plain `request`. Sealed parts leave as one binary batch, noted on the client together with its
 * group before it is sent. The complaint and the story policy go through parsers here; the other
 * replies are handed on as they came.
 */
import { isHex } from '@/basics/record-checks';
import { encodeFilePartBinary, type SealedFilePart } from '@/core/formats/file-part-batch';
import type { RequestBody, TransferOptions } from '../client/request';
import { GROUP_PARTS } from '../client/request-class';
import type { ServerClient } from '../client/server-client';
import {
  type ModerationReceipt,
  type ModerationRequest,
  parseModerationReceipt,
  parseModerationRequest,
} from '../records/moderation';
import { parseStoryQuality, type StoryQuality } from '../records/story-quality';

const UPLOAD_STARTS = new Set(['/api/groups/files/start', '/api/groups/history/files/start']);

/** Records of groups and stories are those engines' own and pass unchanged. */
export const groupAndStoryOperations = {
  /** The groups of this profile, unless they are still those of `version`. */
  groupDirectory(this: ServerClient, version = '', includeTogether = false): Promise<unknown> {
    const together = includeTogether ? '&includeTogether=true' : '';
    return this.request(`/api/groups?directory=${encodeURIComponent(version)}${together}`);
  },

  async groupRequest(this: ServerClient, path: string, body?: RequestBody, signal?: AbortSignal): Promise<unknown> {
    // The name must end at a slash, a question mark or the end of the path: `/api/groups?x=1`
    // passes, `/api/groupsearch` throws. As the method is async, the refusal arrives as a rejected
    // promise.
    if (!/^\/api\/groups([?/]|$)/.test(path)) throw new Error('Неверный адрес общего чата.');
    if (body && UPLOAD_STARTS.has(path)) return this.mediaStartRequest(path, body, signal);
    return this.request(path, body, { signal });
  },

  async groupFileParts(
    this: ServerClient,
    groupId: string,
    epoch: string,
    sender: string,
    id: string,
    parts: readonly number[],
    signal?: AbortSignal,
  ): Promise<SealedFilePart[]> {
    // The part numbers become one comma-separated value: [0, 2, 5] is sent as `parts=0%2C2%2C5`.
    const query = new URLSearchParams({ groupId, epoch, sender, id, parts: parts.join() });
    return (await this.request(`${GROUP_PARTS}?${query}`, undefined, { signal })) as SealedFilePart[];
  },

  /** Up to four parts at once, as bytes. */
  async putGroupFileParts(
    this: ServerClient,
    groupId: string,
    id: string,
    parts: readonly SealedFilePart[],
    { signal, trace }: TransferOptions = {},
  ): Promise<unknown> {
    if (!isHex(groupId, 32)) throw new Error('Неверный адрес общего файла.');
    const batch = encodeFilePartBinary(id, parts, 4);
    // Neither the path nor the encoder receives the group, so this entry alone carries it. It is
    // filed under the batch object itself: the same object must go to `request`, and only after
    // this line.
    this.legacyBinaryContext.set(batch, { kind: 'group', groupId });
    return this.request(GROUP_PARTS, batch, { signal, uploadTrace: trace });
  },

  /** A complaint about a member of a group. */
  async reportGroupUser(
    this: ServerClient,
    report: ModerationRequest,
    signal?: AbortSignal,
  ): Promise<ModerationReceipt> {
    // What leaves is the parser's result, not the caller's object.
    const complaint = parseModerationRequest(report);
    return parseModerationReceipt(await this.request('/api/moderation/reports', complaint, { signal }));
  },

  async storyRequest(this: ServerClient, path: string, body?: RequestBody, signal?: AbortSignal): Promise<unknown> {
    if (!/^\/api\/stories([?/]|$)/.test(path)) throw new Error('Неверный адрес историй.');
    return this.request(path, body, { signal });
  },

  async getStoryPolicy(this: ServerClient, signal?: AbortSignal): Promise<StoryQuality> {
    return parseStoryQuality(await this.request('/api/stories/policy', undefined, { signal }));
  },
};
