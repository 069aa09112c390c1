import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { mergeHistories } from '../../messages/history-merge';
import type { ChatMessage } from '../../messages/message-records';
import { deleteLocalMessages } from '../../messages/tombstones';
import { deletedTogetherCard } from './deleted-card';

const creator = 'c'.repeat(64);
const card = {
  v: 1,
  roomId: idOf(1),
  cardId: idOf(2),
  tool: 'point',
  creator,
  root: { author: creator, id: idOf(3) },
  title: 'Где ключи',
};
const write = (value: object) => `Покажи где · Где ключи\n[rivu.together.shared.v1:${JSON.stringify(value)}]`;
const ref = { id: idOf(9), from: 'me' as const };
const remove = (text: string) => {
  const message: ChatMessage = { ...ref, text, status: 'sent', time: 1 };
  return deleteLocalMessages([message], [ref])[0]!;
};

test('a deleted card stays known, also when its tombstones are merged', () => {
  const tombstone = remove(write(card));
  const merged = mergeHistories([[tombstone]], JSON.parse(JSON.stringify([tombstone])));
  for (const one of [tombstone, merged[0]!]) {
    expect(deletedTogetherCard(one)).toEqual({
      roomId: idOf(1),
      cardId: idOf(2),
      creator,
      root: card.root,
      tool: 'point',
    });
  }
  const altered = {
    ...tombstone,
    replyTo: { ...tombstone.replyTo!, text: tombstone.replyTo!.text.replace('point', 'gift') },
  };
  expect(deletedTogetherCard(altered)).toBeUndefined();
});

const { root, ...titled } = card;
test.each([
  `${write(card)} `,
  write({ ...card, v: 2 }),
  write({ root: card.root, ...titled }),
  write(card).replace('Покажи', 'Покажите'),
  write({ ...card, root: { author: 'd'.repeat(64), id: idOf(3) } }),
])('a text that is not exactly a card leaves nothing (%#)', text => {
  expect(remove(text).replyTo).toBeUndefined();
});
