import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { encodeMediaBase64, hex } from '@/core/crypto/codecs';
import { partCount } from '@/core/formats/attachment-limits';
import { statusOf } from '@/net/api/client/request-errors';
import { requireTaken } from '../../media/transfer/part-exchange';
import type { GroupCore } from '../conversation/group-core';
import { assertLegacyWritable } from '../sending/wire';
import type { GroupVideoReservation } from '../sending/wire-records';
import { archivePartOf } from '../upload/archive-part';

/**
 * The upload of a video that is still being encoded. When the server fails it for the moment, the rest goes like any other
 * file. `check` fails once the video is not to be sent any more.
 */
export class LiveVideoUpload {
  readonly reservation: GroupVideoReservation;
  /** The message can go out under the reserved name. */
  isUsable = false;
  private isLive = false;

  constructor(
    private readonly chat: GroupCore,
    private readonly maximum: number,
    private readonly signal: AbortSignal,
    private readonly check: () => void,
  ) {
    const { random } = chat.hub;
    this.reservation = { id: hex(random(16)), key: hex(random(32)), revision: chat.summary.revision };
  }

  async begin(): Promise<void> {
    await this.requireWritable();
    const answer = await this.attempt(() => this.ask('reserve', this.maximum, this.signal));
    if (!answer) return;
    const { reply } = answer;
    const isOffered =
      isRecord(reply) &&
      reply.groupVideoStream === 1 &&
      reply.groupFilePartUpload4 === 1 &&
      reply.committed === false &&
      Array.isArray(reply.uploaded) &&
      !reply.uploaded.length;
    if (!isOffered) throw wrongReply();
    this.isUsable = true;
    this.isLive = true;
  }

  async send(first: number, parts: readonly Uint8Array[]): Promise<void> {
    if (!this.isLive) return;
    const { chat, reservation, signal } = this;
    const { storage, random, api } = chat.hub;
    await this.requireWritable();
    const sealed = await Promise.all(
      parts.map(async (part, place) => {
        const content = archivePartOf(chat, reservation, first + place, encodeMediaBase64(part));
        return { part: first + place, ...(await storage.payloadSeal(content, reservation.key, random, signal)) };
      }),
    );
    this.check();
    const answer = await this.attempt(() => api.putGroupFileParts(chat.summary.id, reservation.id, sealed, { signal }));
    if (answer) requireTaken(answer.reply, sealed);
    else this.isLive = false;
  }

  /** All of the video is stored here: from now on it has its final size. */
  async finish(bytes: number): Promise<void> {
    if (!this.isUsable) return;
    await this.requireWritable();
    const answer = await this.attempt(() => this.ask('finish', bytes, this.signal));
    this.isUsable = answer !== undefined;
    this.isLive = false;
    if (answer && !(isRecord(answer.reply) && answer.reply.ok === true)) throw wrongReply();
    this.check();
  }

  /** Nobody needs what the server has of it. It forgets that by itself in the end. */
  discard(): void {
    this.ask('discard', this.maximum).catch(() => {});
  }

  private async requireWritable(): Promise<void> {
    await assertLegacyWritable(this.chat, true);
    this.check();
  }

  private ask(stream: 'reserve' | 'finish' | 'discard', bytes: number, signal?: AbortSignal): Promise<unknown> {
    const { id, revision } = this.reservation;
    const file = { stream, mediaKind: 'video', bytes, parts: partCount(bytes) };
    const body = { groupId: this.chat.summary.id, id, revision, ...file };
    return this.chat.hub.api.groupRequest('/api/groups/history/files/start', body, signal);
  }

  /** Nothing when the server couldn't be reached, or has no room now. */
  private async attempt(request: () => Promise<unknown>): Promise<{ reply: unknown } | undefined> {
    try {
      return { reply: await request() };
    } catch (failure) {
      this.check();
      const status = statusOf(failure);
      if (status === undefined || [408, 413, 429].includes(status) || status >= 500) return undefined;
      throw failure;
    }
  }
}
