import { hex } from '@/core/crypto/codecs';
import type { GroupMessage } from '@/model/messages/message-records';
import type { Departures } from '../../departures';
import { HeldPlace } from '../../held-place';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage } from '../../open-chat';
import { type OutgoingIntent, timeAfter } from '../../outgoing-intent';
import type { GroupCore } from '../conversation/group-core';
import { audienceOf } from './audience';
import type { BegunFiles } from './begun-files';
import type { GroupOutbox } from './outbox';
import { type PrepareGroupMedia, storeMessage } from './store-message';

/** Where a message stands in the chat, and who was to get it when it took that place. */
export type GroupPlace = {
  readonly id: string;
  readonly time: number;
  readonly recipients: string[];
  readonly recipientEpochs: { [member: string]: string };
};

/** The same with whose it is. */
export type GroupOutgoingState = GroupPlace & {
  readonly owner: string;
  readonly historyKey: string;
  readonly epoch: string;
  readonly held: HeldPlace;
};

/** The places of new messages, from the moment in which the user begins one until the history has it. */
export class OutgoingPlaces {
  private readonly taken = new WeakMap<OutgoingIntent, GroupOutgoingState>();
  /** The greatest time of an own message: of two messages the later one has the greater time. */
  private lastTime = 0;

  constructor(
    private readonly chat: GroupCore,
    private readonly departures: Departures<GroupMessage>,
    private readonly outbox: GroupOutbox,
    private readonly begunFiles: BegunFiles,
  ) {}

  /** Takes the place of a new message, or again that of one that has been begun. */
  createOutgoing(lane: SendLane, preset?: Partial<GroupPlace>): OutgoingIntent {
    const { chat, departures, outbox, lastTime } = this;
    chat.assertSending();
    outbox.reservePending();
    const { hub, publicKey, epoch } = chat;
    const id = preset?.id ?? hex(hub.random(16));
    const time = preset?.time ?? timeAfter(lastTime, chat.messages.at(-1)?.time);
    this.lastTime = preset?.time === undefined ? time : Math.max(lastTime, time);
    const { recipients, recipientEpochs } = { ...audienceOf(chat.summary, publicKey), ...preset };

    const held = new HeldPlace({ id, time }, lane, departures, outbox);
    const { historyKey } = hub.identity;
    this.taken.set(held.intent, { id, time, owner: publicKey, historyKey, epoch, recipients, recipientEpochs, held });
    return held.intent;
  }

  /** The same for what an earlier run has begun: `epochs` are the stays of those who were in the group then. */
  reserve(lane: SendLane, { epochs, ...begun }: Partial<BegunMessage>): OutgoingIntent {
    if (!epochs) return this.createOutgoing(lane, begun);
    const known = new Set(epochs);
    const { recipientEpochs } = audienceOf(this.chat.summary, this.chat.publicKey);
    const meant = Object.entries(recipientEpochs).filter(([, epoch]) => known.has(epoch));
    return this.createOutgoing(lane, { ...begun, recipientEpochs: Object.fromEntries(meant) });
  }

  /** Fails for a place that was given up, or taken in another membership or profile. */
  outgoingState(intent: OutgoingIntent): GroupOutgoingState {
    const { chat } = this;
    chat.assertSending();
    const place = this.taken.get(intent);
    const isCurrent =
      place &&
      !place.held.isCancelled &&
      place.owner === chat.publicKey &&
      place.historyKey === chat.hub.identity.historyKey &&
      place.epoch === chat.epoch;
    if (!isCurrent) throw new Error('Общий чат закрыт.');
    return place;
  }

  /** A new message comes after all that were written before, also on another device. */
  comeAfter(messages: readonly GroupMessage[]): void {
    for (const { from, time } of messages) if (from === 'me') this.lastTime = Math.max(this.lastTime, time);
  }

  /** Puts a new message into the history, once. */
  async persistOutgoing(
    message: GroupMessage,
    intent: OutgoingIntent,
    cancelOnFailure: boolean,
    prepareMedia?: PrepareGroupMedia,
  ): Promise<void> {
    const { held } = this.outgoingState(intent);
    if (held.isStored) return;
    if (!held.isFree) throw new Error('Не удалось проверить очередь отправки.');
    await held.store((check, stored) => {
      const checkPlace = () => {
        check();
        this.outgoingState(intent);
      };
      return storeMessage(this.chat, this.begunFiles, message, checkPlace, stored, prepareMedia);
    }, cancelOnFailure);
  }
}
