/*
 * Plays shared choices between two people and checks both the exact message texts and the standing
 * worked out from the chat. PlayedChoice opens with one choice by Anna, and its votes go through
 * advanceChooseTogether, so each is built on the entries present at that moment. The damaged
 * histories in the table change the entries or say a vote directly, because advanceChooseTogether
 * would refuse to make some of them.
 */
import { expect, test } from 'vitest';
import {
  advanceChooseTogether,
  buildChooseTogetherIndex,
  type ChooseTogetherPacket,
  type ChooseTogetherThread,
  type ChooseTogetherVote,
  chooseTogetherRef,
  createChooseTogether,
  encodeChooseTogether,
} from './choose-together';
import { anna, asMembers, boris, expectSameInAnyOrder, PlayedChat } from './played-chat.fixture';

/**
 * Boris comes first here, yet the expected text below names Anna first, because
 * createChooseTogether sorts the keys.
 */
const members = asMembers(boris, anna);

class PlayedChoice extends PlayedChat {
  readonly root = this.say(anna, encodeChooseTogether(createChooseTogether('Куда?', ['Лес', 'Море'], members, anna)));

  /**
   * Rebuilt from the entries on every access, so an expectation after a vote sees that vote.
   */
  get thread(): ChooseTogetherThread {
    return buildChooseTogetherIndex(this.entries, members).threads.values().next().value!;
  }

  vote(actor: string, tokens: number[], veto: number | null = null) {
    const { packet, options } = advanceChooseTogether(this.thread, actor, tokens, veto);
    return this.say(actor, encodeChooseTogether(packet), options);
  }
}

test('the texts of the steps are what other versions of the app read', () => {
  expect(encodeChooseTogether(createChooseTogether('Куда?', ['Лес', 'Море'], members, anna))).toBe(
    `🎯 Выберем вместе · Choose together\nКуда?\n1. Лес\n2. Море\nПо 3 жетона каждому · 3 tokens each\n\n[RIVU:CHOOSE:1]{"v":1,"kind":"choice","question":"Куда?","options":["Лес","Море"],"participants":["${anna}","${boris}"]}`,
  );
  const root = { author: anna, id: '1'.repeat(32) };
  const vote: ChooseTogetherVote = { v: 1, kind: 'vote', root, previous: null, tokens: [2, 0, 1], veto: 1 };
  // Only the part before the blank line is compared. Veto 1 is an index and reads as option 2 in
  // the text.
  expect(encodeChooseTogether(vote).split('\n\n')[0]).toBe(
    '🎯 Мой выбор · My choice\n1: 2 · 2: 0 · 3: 1\nНе подходит · Not possible: 2',
  );
  // In turn: four tokens spent, a veto on an option that holds two tokens, a veto past the last
  // index 2, and a list for a single option.
  for (const change of [{ tokens: [2, 2] }, { veto: 0 }, { veto: 3 }, { tokens: [3] }]) {
    expect(() => encodeChooseTogether({ ...vote, ...change } as ChooseTogetherPacket)).toThrow('Invalid shared choice');
  }
});

test('the option with most tokens wins, unless somebody can’t have it', () => {
  const chat = new PlayedChoice();
  chat.vote(anna, [2, 1]);
  expect(chat.thread).toMatchObject({ waiting: [boris], settled: false });
  chat.vote(boris, [0, 1]);
  expect(chat.thread).toMatchObject({ totals: [2, 2], winners: [0, 1], settled: false });
  expect(() => chat.vote(boris, [0, 1])).toThrow('Invalid or unchanged choice');
  // This replaces Boris's earlier vote instead of adding to it, so the totals stay [2, 2] and only
  // the veto breaks the tie.
  chat.vote(boris, [0, 1], 0);
  expect(chat.thread).toMatchObject({ totals: [2, 2], vetoes: [1, 0], winners: [1], settled: true });
  expectSameInAnyOrder(chat.entries, entries => buildChooseTogetherIndex(entries, members));
});

test.each<[string, (chat: PlayedChoice) => unknown, Partial<ChooseTogetherThread>]>([
  ['no token', chat => [chat.vote(anna, [0, 0]), chat.vote(boris, [0, 0])], { winners: [], settled: false }],
  ['a deleted vote', chat => (chat.entries = chat.without(chat.vote(boris, [1, 0]))), { incomplete: true }],
  ['a vote that is there twice', chat => chat.entries.push(chat.vote(boris, [1, 0])), { incomplete: true }],
  [
    'two first votes of one person',
    chat => {
      // The same text is said again, so both votes have `previous: null` and neither counts: Boris
      // is still waiting.
      const { message } = chat.vote(boris, [1, 0]);
      chat.say(boris, message.text, { replyTo: message.replyTo! });
    },
    { conflict: true, waiting: [anna, boris] },
  ],
  [
    'a vote on more options',
    chat => {
      // Written by hand, since advanceChooseTogether refuses three numbers for two options. The
      // packet is valid by itself and fails only against its choice.
      const root = chooseTogetherRef(chat.root);
      const vote: ChooseTogetherVote = { v: 1, kind: 'vote', root, previous: null, tokens: [1, 0, 0], veto: null };
      chat.say(boris, encodeChooseTogether(vote), { replyTo: { ...root, text: '' } });
    },
    { incomplete: true, conflict: false },
  ],
])('a choice with %s', (_, play, expected) => {
  const chat = new PlayedChoice();
  play(chat);
  expect(chat.thread).toMatchObject(expected);
  expectSameInAnyOrder(chat.entries, entries => buildChooseTogetherIndex(entries, members));
});
