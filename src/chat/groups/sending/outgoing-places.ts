import { throwIfAborted } from '@/basics/abort';
import { hex } from '@/core/crypto/codecs';
import type { GroupMessage } from '@/model/messages/message-records';
import type { Departures } from '../../departures';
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

type HeldPlace = GroupPlace & {
  readonly owner: string;
  readonly historyKey: string;
  readonly epoch: string;
  /** The history has the message. */
  committed: boolean;
  saving: boolean;
  cancelled: boolean;
};

/** The places of new messages, from the moment in which the user begins one until the history has it. */
export class OutgoingPlaces {
  private readonly held = new WeakMap<OutgoingIntent, HeldPlace>();
  /** The greatest time of an own message: of two messages the later one has the greater time. */
  private lastTime = 0;

  constructor(
    private readonly chat: GroupCore,
    private readonly departures: Departures<GroupMessage>,
    private readonly outbox: GroupOutbox,
    private readonly begunFiles: BegunFiles,
  ) {}

  /** Takes the place of a new message, or again that of one that has been begun. */
  take(lane: SendLane, preset?: Partial<GroupPlace>): OutgoingIntent {
    const { chat, outbox, lastTime } = this;
    const { queue } = this.departures;
    chat.assertSending();
    outbox.holdPlaces();
    const { hub, publicKey, epoch } = chat;
    const id = preset?.id ?? hex(hub.random(16));
    const time = preset?.time ?? timeAfter(lastTime, chat.messages.at(-1)?.time);
    this.lastTime = preset?.time === undefined ? time : Math.max(lastTime, time);
    const { recipients, recipientEpochs } = { ...audienceOf(chat.summary, publicKey), ...preset };

    const place: HeldPlace = {
      id,
      time,
      owner: publicKey,
      historyKey: hub.identity.historyKey,
      epoch,
      recipients,
      recipientEpochs,
      committed: false,
      saving: false,
      cancelled: false,
    };
    const intent: OutgoingIntent = Object.freeze({
      id,
      time,
      cancel: () => {
        if (place.committed || place.cancelled) return;
        place.cancelled = true;
        // Whoever is saving it gives the place up in the end.
        if (place.saving) return;
        queue.cancelPending(id);
        outbox.sendDue();
      },
      deferPreparationFailure: () => {
        const isHeld = !place.committed && !place.saving && !place.cancelled;
        if (isHeld && queue.deferPending(id)) outbox.sendDue();
      },
    });
    this.held.set(intent, place);
    queue.reserve(id, lane);
    return intent;
  }

  /** The same for what an earlier run has begun: `epochs` are the stays of those who were in the group then. */
  reserve(lane: SendLane, { epochs, ...begun }: Partial<BegunMessage>): OutgoingIntent {
    if (!epochs) return this.take(lane, begun);
    const known = new Set(epochs);
    const { recipientEpochs } = audienceOf(this.chat.summary, this.chat.publicKey);
    const meant = Object.entries(recipientEpochs).filter(([, epoch]) => known.has(epoch));
    return this.take(lane, { ...begun, recipientEpochs: Object.fromEntries(meant) });
  }

  /** Fails for a place that was given up, or taken in another membership or profile. */
  placeOf(intent: OutgoingIntent): Readonly<HeldPlace> {
    const { chat } = this;
    chat.assertSending();
    const place = this.held.get(intent);
    const isCurrent =
      place &&
      !place.cancelled &&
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
  async store(
    message: GroupMessage,
    intent: OutgoingIntent,
    cancelOnFailure: boolean,
    prepareMedia?: PrepareGroupMedia,
  ): Promise<void> {
    if (this.placeOf(intent).committed) return;
    const place = this.held.get(intent)!;
    if (place.saving) throw new Error('Не удалось проверить очередь отправки.');
    const { cleared, queue } = this.departures;
    const check = () => {
      throwIfAborted(cleared, 'Отправка отменена.');
      this.placeOf(intent);
    };
    const stored = () => {
      place.committed = true;
    };
    place.saving = true;
    try {
      await storeMessage(this.chat, this.begunFiles, message, check, stored, prepareMedia);
    } catch (failure) {
      if (cancelOnFailure) place.cancelled = true;
      throw failure;
    } finally {
      place.saving = false;
      if (place.cancelled && !place.committed) {
        queue.cancelPending(intent.id);
        this.outbox.sendDue();
      }
    }
  }
}
