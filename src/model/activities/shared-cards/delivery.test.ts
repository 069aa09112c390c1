import { beforeAll, beforeEach, expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { keyValueStore } from '@/platform/key-value-store.memory';
import type { ChatMessage } from '../../messages/message-records';
import { deleteLocalMessages } from '../../messages/tombstones';
import type { TogetherSharedCardRecord } from './card-text';
import { type CardRecipient, deliverTogetherCard, saveToolMessage, togetherDeliveryKey } from './delivery';
import {
  isTogetherCardReceiptKey,
  parseTogetherCardReceipt,
  togetherCardDeliveryLedger,
  togetherCardReceiptPrefix,
} from './receipts';

const [boris, vera, gleb] = ['b', 'c', 'd'].map(letter => letter.repeat(64)) as [string, string, string];
const alive = () => {};
let creator = '';
let card: TogetherSharedCardRecord;
let cards = 0;

beforeAll(async () => {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  creator = (await getIdentity()).publicKey;
});

beforeEach(() => {
  const id = idOf(++cards);
  card = { v: 1, roomId: id, cardId: id, tool: 'point', creator, root: { author: creator, id }, title: 'Ключи' };
});

/** A personal chat that saves what is sent into it. */
function chatWith(peer: string, change: Partial<CardRecipient> = {}) {
  let messages: readonly ChatMessage[] = [];
  const recipient: CardRecipient = {
    peer,
    messages: () => messages,
    async sendText(text, onSaved) {
      await Promise.resolve();
      const id = idOf(messages.length + 1);
      messages = [...messages, { id, from: 'me', text, status: 'pending', time: 1 }];
      onSaved(id);
      throw new Error('The network is gone');
    },
    ...change,
  };
  return {
    recipient,
    count: () => messages.length,
    clear() {
      messages = deleteLocalMessages(messages, messages);
    },
  };
}

test('each person gets a card once, also when deliveries overlap', async () => {
  const chats = [boris, vera, gleb].map(peer => chatWith(peer));
  const deliver = () =>
    deliverTogetherCard(
      card,
      chats.map(chat => chat.recipient),
      togetherCardDeliveryLedger(creator),
      alive,
    );
  expect(await Promise.all([deliver(), deliver()])).toEqual([3, 0]);
  expect(await deliver()).toBe(0);
  expect(chats.map(chat => chat.count())).toEqual([1, 1, 1]);
  const served = await togetherCardDeliveryLedger(creator).read(togetherDeliveryKey(card));
  expect([...served].sort()).toEqual([boris, vera, gleb]);
});

test.each(['kept', 'deleted'])('a card that was %s in the chat before it was noted is not sent again', async state => {
  const chat = chatWith(boris);
  keyValueStore.beforeWrite = () => {
    throw new Error('The app was killed');
  };
  const deliver = () => deliverTogetherCard(card, [chat.recipient], togetherCardDeliveryLedger(creator), alive);
  await expect(deliver()).rejects.toThrow('The app was killed');
  keyValueStore.beforeWrite = undefined;
  if (state === 'deleted') chat.clear();
  expect([await deliver(), chat.count()]).toEqual([0, 1]);
  expect(await togetherCardDeliveryLedger(creator).read(togetherDeliveryKey(card))).toEqual([boris]);
});

test('one failure stops nobody else, the end of the session stops all', async () => {
  const ledger = togetherCardDeliveryLedger(creator);
  const chat = chatWith(vera);
  const left = chatWith(boris, {
    assertCurrent() {
      throw new Error('Recipient changed');
    },
  });
  const self = chatWith(creator);
  const recipients = [left, self, chat].map(({ recipient }) => recipient);
  await expect(deliverTogetherCard(card, recipients, ledger, alive)).rejects.toThrow('Recipient changed');
  expect([left, self, chat].map(({ count }) => count())).toEqual([0, 0, 1]);

  const late = [boris, gleb].map(peer => chatWith(peer));
  let isSignedOut = false;
  const signingOut = {
    ...ledger,
    async read() {
      isSignedOut = true;
      return [];
    },
  };
  const others = late.map(({ recipient }) => recipient);
  const delivery = deliverTogetherCard(card, others, signingOut, () => {
    if (isSignedOut) throw new Error('Signed out');
  });
  await expect(delivery).rejects.toThrow('Signed out');
  expect(late.map(({ count }) => count())).toEqual([0, 0]);
});

test('a tool learns the id of what it sent, or why there is none', async () => {
  const id = 'a'.repeat(32);
  const saved = saveToolMessage(async onSaved => {
    onSaved(id);
    onSaved('later');
    throw new Error('The network is gone');
  });
  expect(await saved).toBe(id);
  await expect(saveToolMessage(async onSaved => onSaved(id.toUpperCase()))).rejects.toThrow('Invalid saved message');
  await expect(saveToolMessage(async () => {})).rejects.toThrow('Message not saved');
  const refuse = () => {
    throw new Error('The chat is closed');
  };
  await expect(saveToolMessage(refuse)).rejects.toThrow('The chat is closed');
});

test('receipts are read only whole and only by their owner', async () => {
  const key = togetherCardReceiptPrefix + togetherDeliveryKey(card);
  expect(isTogetherCardReceiptKey(key, creator)).toBe(true);
  expect(isTogetherCardReceiptKey(key, boris)).toBe(false);
  expect(isTogetherCardReceiptKey(key.replace(card.roomId, '0'.repeat(32)), creator)).toBe(false);
  const people = Array.from({ length: 101 }, (_, seed) => keyOf(seed + 1));
  for (const damaged of [{}, [boris, boris], [creator], ['b'], people]) {
    expect(() => parseTogetherCardReceipt(key, JSON.stringify(damaged), creator)).toThrow('Invalid card receipt');
  }
  expect(() => parseTogetherCardReceipt(key, `["${boris}"]`.padEnd(8193), creator)).toThrow('Invalid card receipt');

  const ledger = togetherCardDeliveryLedger(creator);
  keyValueStore.entries.set(key, JSON.stringify(people.slice(1)));
  await expect(ledger.mark(togetherDeliveryKey(card), boris)).rejects.toThrow('Invalid card receipt');
  await expect(ledger.mark(togetherDeliveryKey(card), creator)).rejects.toThrow('Invalid card recipient');
  await expect(togetherCardDeliveryLedger(boris).read(`${boris}:${card.roomId}:${card.root.id}`)).rejects.toThrow(
    'Profile changed',
  );
  nativeProfile.changed();
  await expect(ledger.read(togetherDeliveryKey(card))).rejects.toThrow('Profile changed');
});
