import { isExactRecord, isHex, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { keyValueStore } from '@/platform/key-value-store';
import { assertActionAllowed } from '../access/allowed-actions';
import { requireOwner } from '../access/client-owner';
import { mediaAbort } from '../client/media-slots';
import type { ServerClient } from '../client/server-client';
import type { RtcWritePermit } from '../fence/call-signal-permit';

export type EnvelopeRef = { sender: string; id: string };

export type EnvelopeOptions = {
  /** Without it the recipient finds the envelope at the next look. */
  wake?: 'call' | 'message' | undefined;
  contentType?: 'text' | 'attachment' | 'voice' | 'profile';
  /** A missed call of this session: kept like a message, though it is a signal. */
  callLog?: { session: string | undefined } | undefined;
  /** For a call signal: the permit of exactly this box. */
  permit?: RtcWritePermit | undefined;
  /** False for activity that nobody needs to be told of. */
  notify?: boolean | undefined;
  /** Calls it back, as long as it hasn't left. */
  signal?: AbortSignal | undefined;
};

/** Less than all that one reply holds. */
export type InboxPart = {
  /** Characters that the reply may have: what is longer by itself is left out. */
  readonly room: number;
  readonly isNewestFirst?: boolean;
};

const MOST_ITEMS = 100;
const PROFILE_CHANGED = 'Профиль изменился. Откройте диалог заново.';

export const envelopeOperations = {
  async send(
    this: ServerClient,
    recipient: string,
    id: string,
    kind: 'message' | 'signal',
    { nonce, ciphertext }: SealedBox,
    { wake, contentType = 'text', callLog, permit, notify, signal }: EnvelopeOptions = {},
  ): Promise<unknown> {
    assertActionAllowed(this.mode, kind === 'message' ? 'server-queue' : 'vps-signaling');
    const envelope = {
      recipient,
      id,
      kind,
      contentType,
      nonce,
      ciphertext,
      ...(notify === false && { notify }),
      wake,
      ...(callLog && { callLog: true, callSession: callLog.session }),
    };
    return this.request('/api/envelope', envelope, { signalContext: permit, signal });
  },

  async inbox(this: ServerClient, sender?: string, part?: InboxPart, signal?: AbortSignal): Promise<unknown[]> {
    const query = new URLSearchParams({
      ...(sender !== undefined && { sender }),
      ...(this.device !== undefined && { device: this.device }),
      ...(part && { room: String(part.room) }),
      ...(part?.isNewestFirst && { order: 'newest' }),
    }).toString();
    const reply = await this.request(`/api/inbox${query && `?${query}`}`, undefined, { signal });
    if (!isRecord(reply) || !Array.isArray(reply.items) || reply.items.length > MOST_ITEMS) {
      throw wrongReply();
    }
    return reply.items;
  },

  async ack(this: ServerClient, sender: string, id: string): Promise<unknown> {
    await keyValueStore.flush();
    return this.request('/api/ack', { items: [{ sender, id }], device: this.device });
  },

  /**
   * Acknowledges up to 100 envelopes for the profile that is signed in now, and for no other: what an acknowledgement drops on
   * the server is gone. `stillCurrent` is the caller's own say in this.
   */
  async ackBatch(this: ServerClient, items: readonly EnvelopeRef[], stillCurrent = () => true): Promise<unknown> {
    const distinct = distinctRefs(items);
    const profile = leaseProfile(PROFILE_CHANGED);
    const requireCurrent = () => {
      if (this.abort.signal.aborted) throw mediaAbort();
      profile.check();
      requireOwner(this, PROFILE_CHANGED);
      if (!stillCurrent()) throw new Error(PROFILE_CHANGED);
    };
    requireCurrent();
    await keyValueStore.flush();
    const reply = await this.request(
      '/api/ack',
      { items: distinct, device: this.device },
      { dispatchCheck: requireCurrent },
    );
    requireCurrent();
    if (!isRecord(reply) || reply.ok !== true) throw wrongReply();
    return reply;
  },

  /** Calls off the wake that an envelope asked for. */
  cancelWake(this: ServerClient, id: string): Promise<unknown> {
    return this.request('/api/push/cancel', { id });
  },

  /** Takes back a message that may not have been delivered. `room` and `device` name the secure copy, where there is one. */
  async revokePendingPersonal(
    this: ServerClient,
    peer: string,
    id: string,
    room?: string,
    device?: string,
  ): Promise<{ ok: true }> {
    const reply = await this.request('/api/personal/revoke', { peer, id, room, device });
    if (!isRecord(reply) || reply.ok !== true) throw new Error('Сервер не подтвердил удаление.');
    return { ok: true };
  },
};

function distinctRefs(items: unknown): EnvelopeRef[] {
  const refs = new Map<string, EnvelopeRef>();
  const isSound = Array.isArray(items) && items.length >= 1 && items.length <= MOST_ITEMS;
  for (const item of isSound ? items : [undefined]) {
    if (!isExactRecord(item, ['sender', 'id']) || !isHex(item.sender, 64) || !isHex(item.id, 32)) {
      throw new Error('Неверное подтверждение.');
    }
    const { sender, id } = item;
    refs.set(`${sender}:${id}`, { sender, id });
  }
  return [...refs.values()];
}
