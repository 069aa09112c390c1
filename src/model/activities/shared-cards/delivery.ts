import { createSerialQueue } from '@/basics/serial-queue';
import type { ChatMessage } from '../../messages/message-records';
import { isMessageId, isPersonKey } from '../packet-text';
import { encodeTogetherSharedCard, readTogetherSharedCard, type TogetherSharedCardRecord } from './card-text';
import { deletedTogetherCard } from './deleted-card';

/** One person whom the card is for, and the personal chat with them. */
export type CardRecipient = {
  peer: string;
  messages: readonly ChatMessage[] | (() => readonly ChatMessage[]);
  /** Throws when the chat or the person's place in the room is no longer what it was. */
  assertCurrent?(): void;
  /** Calls `onSaved` with the id of the message as soon as this device has saved it. */
  sendText(text: string, onSaved: (id: string) => void): Promise<unknown>;
};

/** Who has a card already, by its delivery key. */
export type CardLedger = {
  read(key: string): Promise<readonly string[]>;
  mark(key: string, peer: string): Promise<void>;
};

const AT_ONCE = 2;
/** Of the whole app: two deliveries of one card never meet at the same person. */
const slots = createSerialQueue();

export function togetherDeliveryKey({ creator, roomId, root }: TogetherSharedCardRecord): string {
  return `${creator}:${roomId}:${root.id}`;
}

/**
 * Puts the card once into the chat with each recipient, however often it is called, and gives back how many it sent now.
 * `alive` throws when everything must stop. Another failure stops only its recipient: the first one is thrown when all
 * have been tried, and the caller delivers again later.
 */
export async function deliverTogetherCard(
  card: TogetherSharedCardRecord,
  recipients: readonly CardRecipient[],
  ledger: CardLedger,
  alive: () => void,
): Promise<number> {
  alive();
  const text = encodeTogetherSharedCard(card);
  const key = togetherDeliveryKey(card);
  const distinct = new Map(recipients.map(recipient => [recipient.peer, recipient]));
  const failures: unknown[] = [];
  let sent = 0;

  const deliver = async (recipient: CardRecipient) => {
    const { peer } = recipient;
    // Signing out, or a change of the room, may happen during every wait.
    const check = () => {
      alive();
      recipient.assertCurrent?.();
    };
    check();
    if (!isPersonKey(peer) || peer === card.creator) throw new Error('Invalid card recipient');
    const served = await ledger.read(key);
    check();
    if (served.includes(peer)) return;
    const held = typeof recipient.messages === 'function' ? recipient.messages() : recipient.messages;
    if (!held.some(message => isCopy(message, card))) {
      await saveToolMessage(onSaved => {
        check();
        return recipient.sendText(text, onSaved);
      });
      sent++;
    }
    check();
    await ledger.mark(key, peer);
  };

  // All workers take from one iterator, so each recipient is served once.
  const waiting = distinct.values();
  const work = async () => {
    for (const recipient of waiting) {
      alive();
      try {
        await slots.run(`${key}:${recipient.peer}`, () => deliver(recipient));
      } catch (failure) {
        failures.push(failure);
        alive();
      }
    }
  };
  const workers = await Promise.allSettled(Array.from({ length: Math.min(AT_ONCE, distinct.size) }, work));
  const stopped = workers.find(worker => worker.status === 'rejected');
  if (stopped) throw stopped.reason;
  if (failures.length) throw failures[0];
  return sent;
}

/**
 * Gives the id of a message as soon as this device has saved it. Whether it arrives is the chat's business: what fails
 * after that is not reported here.
 */
export function saveToolMessage(send: (onSaved: (id: string) => void) => Promise<unknown>): Promise<string> {
  return new Promise((resolve, reject) => {
    const onSaved = (id: string) => {
      if (isMessageId(id)) resolve(id);
      else reject(new Error('Invalid saved message'));
    };
    const sending = new Promise(start => start(send(onSaved)));
    sending.then(() => reject(new Error('Message not saved')), reject);
  });
}

/** Whether the creator's own message is this card. One that they deleted counts: they don't want it there. */
function isCopy(message: ChatMessage, card: TogetherSharedCardRecord): boolean {
  if (message.from !== 'me') return false;
  const copy = message.deleted
    ? deletedTogetherCard(message)
    : readTogetherSharedCard({ message, author: card.creator });
  return (
    copy?.creator === card.creator &&
    copy.roomId === card.roomId &&
    copy.cardId === card.cardId &&
    copy.tool === card.tool &&
    copy.root.id === card.root.id
  );
}
