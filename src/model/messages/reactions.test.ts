/*
 * Checks how reactions are read from unknown data, which of two stands, and how own ones are laid
 * over rows before they are stored. Reading throws on bad data, the choice goes by time and then
 * by id, and the overlay hands out the same list until a reaction begins or ends.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import {
  isReaction,
  newerReaction,
  PendingReactions,
  parseReaction,
  parseReactions,
  type StoredReaction,
} from './reactions';

const thumb: StoredReaction = { emoji: '👍', time: 5, id: idOf(1) };

test('only the six reactions, and none, are known', () => {
  expect([isReaction(''), isReaction('\u2764\ufe0f'), isReaction('\u2764'), isReaction('🔥')]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(parseReaction({ messageId: idOf(1), author: 'a', emoji: '' }, ['a'])).toEqual({
    messageId: idOf(1),
    author: 'a',
    emoji: '',
  });
  expect(() => parseReaction({ messageId: idOf(1), author: 'b', emoji: '' }, ['a'])).toThrow('Неверная реакция.');
});

// The peer's `pending` is dropped and the unknown key `other` ignored, but a `pending` that is no
// boolean, or a time below 1, fails the whole record.
test('only the own reaction can be pending', () => {
  const pending = { ...thumb, pending: true };
  expect(parseReactions({ me: pending, peer: pending, other: 1 })).toEqual({ me: pending, peer: thumb });
  for (const value of [[], null, { me: { ...thumb, time: 0 } }, { peer: { ...thumb, pending: 1 } }]) {
    expect(() => parseReactions(value)).toThrow('Неверные реакции.');
  }
});

// Both have time 5, so the larger id decides; at time 6 the thumb wins despite its smaller id.
test('of two reactions the same one stands in either order', () => {
  const withdrawn: StoredReaction = { emoji: '', time: 5, id: idOf(2) };
  expect(newerReaction(thumb, withdrawn)).toBe(withdrawn);
  expect(newerReaction(withdrawn, thumb)).toBe(withdrawn);
  expect(newerReaction(withdrawn, { ...thumb, time: 6 }).emoji).toBe('👍');
});

test('a pending reaction shows at once, until it ends, on the same list for the same rows', () => {
  type Row = { id: string; deleted?: boolean; mine?: string };
  const pending = new PendingReactions<Row>(
    row => row.id,
    (row, reaction) => ({ ...row, mine: reaction.emoji }),
  );
  const rows: Row[] = [{ id: 'a' }, { id: 'b', deleted: true }];
  expect(pending.rows(rows)).toBe(rows);
  const endFirst = pending.begin('a', thumb);
  pending.begin('b', thumb);
  const endSecond = pending.begin('a', { ...thumb, emoji: '😂' });
  // The second `begin` replaced the thumb held for `a`, so this changes nothing.
  endFirst();
  const shown = pending.rows(rows);
  expect(shown).toEqual([{ id: 'a', mine: '😂' }, rows[1]]);
  expect(pending.rows(rows)).toBe(shown);
  endSecond();
  // `b` is still held, so a new list is built, yet rows without a reaction stay the source's own
  // objects.
  expect(pending.rows(rows)[0]).toBe(rows[0]);
});
