import { hex } from '@/core/crypto/codecs';
import type { ChatMessage } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { Departures } from '../../departures';
import { HeldPlace } from '../../held-place';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage } from '../../open-chat';
import { type OutgoingIntent, timeAfter } from '../../outgoing-intent';
import type { ChatCore } from '../conversation/chat-core';
import type { Outbox } from './outbox';

/** The places of new messages, from the moment in which the user begins one until the history has it. */
export class OutgoingPlaces {
  private readonly held = new WeakMap<OutgoingIntent, HeldPlace>();
  /** When the last place was taken: of two messages the later one has the greater time. */
  private lastTime = 0;

  constructor(
    private readonly chat: ChatCore,
    private readonly departures: Departures<ChatMessage>,
    private readonly outbox: Outbox,
  ) {}

  /** Takes the place of a new message, or again that of one that has been begun. */
  reserveOutgoingLane(lane: SendLane, begun: Partial<BegunMessage> = {}): OutgoingIntent {
    const { chat, departures, outbox, lastTime } = this;
    chat.assertOpen();
    outbox.holdPlaces();
    const id = begun.id ?? hex(randomBytes(16));
    const time = begun.time ?? timeAfter(lastTime, chat.messages.at(-1)?.time);
    this.lastTime = begun.time === undefined ? time : Math.max(lastTime, time);
    const place = new HeldPlace({ id, time }, lane, departures, outbox);
    this.held.set(place.intent, place);
    return place.intent;
  }

  /**
   * Runs `save`, which stores the message of a place. It calls `check` before each step: that fails once the user doesn't want
   * the message any more. After a failure the place is still held, unless `cancelOnFailure` gives it up.
   */
  async store<Result>(
    intent: OutgoingIntent,
    cancelOnFailure: boolean,
    save: (check: () => void) => Promise<Result>,
  ): Promise<Result> {
    this.chat.assertOpen();
    const place = this.held.get(intent);
    if (!place?.isFree) throw new Error('Диалог закрыт.');
    return place.store(save, cancelOnFailure);
  }
}
