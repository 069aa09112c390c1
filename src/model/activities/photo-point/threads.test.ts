/*
 * Plays small photo chats and checks the threads that `buildPhotoPointIndex` makes of them. The
 * fixture's chat collects messages in `chat.entries`, and an index is a snapshot of such a list,
 * so tests build a new one after adding messages. What the rules refuse shows up as an absence: no
 * target, no response, no agreement or an unchanged thread. The later tests turn to arrival order,
 * and to agreements that name one another in long chains or in a ring.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { createSeededRandom } from '../../messages/seeded-random.fixture';
import { entryKey, type ToolEntry } from '../packet-text';
import { anna, boris, createPhotoChat, start, vera } from './chat.fixture';
import { photoPointActionReply, photoPointDoneReply } from './replies';
import type { PhotoPointAction } from './texts';
import { type PhotoPointThread, photoPointAgreed, photoPointNextNumber } from './thread-record';
import { buildPhotoPointIndex, currentPhotoPointTarget } from './threads';

const there = { x: 0.1, y: 0.1 };
const elsewhere = { x: 0.9, y: 0.9 };

/**
 * The `!` hides a missing thread from the compiler, so this suits only photos that still have one.
 */
const threadOf = (entries: readonly ToolEntry[], root: ToolEntry) =>
  buildPhotoPointIndex(entries).threads.get(entryKey(root))!;
/**
 * Two lists: the numbers of the questions that stand, then of those taken back.
 */
const numbers = ({ questions, removedQuestions }: PhotoPointThread) => [
  questions.map(question => question.number),
  removedQuestions.map(question => question.number),
];
/**
 * Responses to questions that were taken back are left out, as `removedQuestions` isn't visited.
 */
const responses = (thread: PhotoPointThread) =>
  thread.questions.flatMap(question => question.responses.map(response => response.entry));

test('a thread from its photo to its end', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.ask(boris, root, there);
  const comment = chat.comment(vera, second);
  const done = chat.say(vera, { replyTo: photoPointDoneReply(second) });
  const comparison = chat.compare(anna, root);
  const agreement = chat.decide(vera, 'agree', root, second, there);
  const finish = chat.decide(anna, 'finish', root, second, there);
  // All three are sent after the finish, which closes the thread to them.
  const ignored = [chat.comment(boris, root), chat.ask(boris, root, elsewhere), chat.compare(anna, root)];

  const index = buildPhotoPointIndex(chat.entries);
  const thread = index.threads.get(entryKey(root))!;
  expect(thread).toMatchObject({ root, initialQuestion: root, comparison, finished: { entry: finish } });
  expect(thread.finished?.questionKey).toBe(entryKey(second));
  // Index 0 is the question asked with the photo itself, so Boris's question is at 1. A done reply
  // and an agreement both count as `done`; a plain comment and a finish don't.
  expect(thread.questions[1]!.responses).toEqual([
    { entry: comment, done: false },
    { entry: done, done: true },
    { entry: agreement, done: true, action: 'agree' },
    { entry: finish, done: false, action: 'finish' },
  ]);
  expect(photoPointAgreed(thread, vera)?.entry).toBe(agreement);
  // A response shares the target of the question that it answers, so the comment leads to that
  // question's point.
  expect(index.targets.get(entryKey(comment))).toMatchObject({ thread, point: there, question: { entry: second } });
  // The target may exist, but must lie elsewhere: the place of the second photo is taken, so the
  // extra comparison photo keeps a thread of its own.
  for (const entry of ignored) expect(index.targets.get(entryKey(entry))?.thread).not.toBe(thread);
});

test('what was said before its author knew of the end stays in the thread of a room, which shows nothing else', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const finish = chat.decide(anna, 'finish', root, root, start);
  const comment = chat.comment(boris, root);
  const question = chat.ask(boris, root, there);
  chat.decide(vera, 'agree', root, root, start);
  chat.decide(anna, 'finish', root, question, there);
  // The third argument makes this a room. There the late comment and question still count, while
  // the late agreement and the second finish don't.
  const thread = buildPhotoPointIndex(chat.entries, 0, true).threads.get(entryKey(root))!;
  expect([thread.finished?.entry, responses(thread)]).toEqual([finish, [finish, comment]]);
  expect([thread.questions[1]?.entry, thread.agreements.size]).toEqual([question, 0]);
});

test('questions keep their numbers when others go', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.ask(boris, root, there);
  chat.decide(vera, 'agree', root, second, there);
  chat.decide(vera, 'remove', root, second, there);
  // Vera didn't ask this question, so her removal changes nothing.
  expect(numbers(threadOf(chat.entries, root))).toEqual([[1, 2], []]);
  chat.decide(boris, 'remove', root, second, there);
  chat.decide(anna, 'remove', root, root, start);
  const thread = threadOf(chat.entries, root);
  // Boris takes his own question back, but Anna can't remove the first one. The next number is 3,
  // one above the highest of both lists, and Vera's agreement has gone with the question that it
  // chose.
  expect([numbers(thread), photoPointNextNumber(thread), thread.agreements.size]).toEqual([[[1], [2]], 3, 0]);

  // Who agrees asks nothing more.
  chat.decide(vera, 'agree', root, root, start);
  chat.ask(vera, root, elsewhere);
  chat.ask(boris, root, elsewhere);
  // Vera's refused question uses up number 3, because `settle` counts a question before it looks
  // at `accepted`. Boris's new one therefore gets 4.
  expect(numbers(threadOf(chat.entries, root))).toEqual([[1, 4], [2]]);
});

test('an agreement moves or ends only when it is named', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.ask(anna, root, there);
  // A function, since the answer must be worked out anew from the entries after more messages.
  const agreed = () => photoPointAgreed(threadOf(chat.entries, root), boris)?.entry;
  const first = chat.decide(boris, 'agree', root, root, start);
  chat.decide(boris, 'agree', root, second, there);
  chat.decide(boris, 'withdraw', root, second, there, first);
  chat.comment(boris, root);
  // Nothing after `first` counts: the second agreement doesn't name it, the withdrawal names it
  // but answers another question, and the comment comes from someone who has already agreed.
  expect([agreed(), responses(threadOf(chat.entries, root))]).toEqual([first, [first]]);
  const moved = chat.decide(boris, 'agree', root, second, there, first);
  // `first` was replaced by `moved`, so a withdrawal that names it has no effect.
  chat.decide(boris, 'withdraw', root, root, start, first);
  expect(agreed()).toBe(moved);
  chat.decide(boris, 'withdraw', root, second, there, moved);
  expect(agreed()).toBeUndefined();
  chat.decide(anna, 'agree', root, second, there);
  chat.decide(boris, 'finish', root, second, there);
  // Anna leads the thread and may not agree; Boris doesn't lead it and may not finish it.
  expect(threadOf(chat.entries, root)).toMatchObject({ agreements: new Map() });
  expect(threadOf(chat.entries, root).finished).toBeUndefined();
});

test('a reply to another point, photo or thread is an ordinary message', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const other = chat.root(anna);
  const comparison = chat.compare(anna, root);
  // This refers to the real photo, but its tag has a version that the parser doesn't know. Such a
  // text must not pass for a plain comment.
  const damaged = { id: root.message.id, author: anna, text: '[rivu.photo-point.v3:agree]' };
  // The decisions fail in `readResponse` for a wrong point, a wrong root and a wrong photo number,
  // in that order. The question about `comparison` fails because that photo belongs to the first
  // thread and has none of its own.
  const strays = [
    chat.decide(boris, 'agree', root, root, there),
    chat.decide(boris, 'agree', other, root, start),
    chat.decide(boris, 'agree', root, root, { ...start, photo: 1 }),
    chat.ask(boris, comparison, there),
    chat.say(boris, { replyTo: damaged }),
    chat.ask(boris, root, there, { forwarded: true }),
    chat.ask(boris, root, there, { text: ' ' }),
  ];
  const { threads, targets } = buildPhotoPointIndex(chat.entries);
  expect([...threads.keys()]).toEqual([root, other].map(entryKey));
  for (const stray of strays) expect(targets.has(entryKey(stray))).toBe(false);
});

test('copies of one message spoil it, a photo of the same id by another person stays', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const question = chat.ask(boris, root, there);
  // The same message id under another author gives another key, so this is no copy.
  const namesake = chat.photo(boris, undefined, { id: root.message.id });
  const tombstone = { author: boris, message: { ...question.message, text: '', replyTo: undefined, deleted: true } };
  for (const copy of [question, tombstone as ToolEntry]) {
    const { threads } = buildPhotoPointIndex([...chat.entries, copy]);
    // Either copy removes the question altogether, the intact original included. The one question
    // left is that of the photo.
    expect([threads.size, threads.get(entryKey(root))!.questions.length]).toEqual([2, 1]);
  }
  // With the photo itself doubled its thread goes as well, and only the namesake's remains.
  expect([...buildPhotoPointIndex([...chat.entries, root]).threads.keys()]).toEqual([entryKey(namesake)]);
});

test('a status can be talked about until it ends', () => {
  const chat = createPhotoChat();
  const day = 86_400_000;
  const statusStory = { id: 'e'.repeat(32), createdAt: day, expiresAt: 2 * day };
  const root = chat.photo(anna, undefined, { statusStory });
  const count = (now: number) => buildPhotoPointIndex(chat.entries, now).threads.size;
  // The end is exclusive: one millisecond before `expiresAt` the thread is there, at that very
  // moment it is gone.
  expect([count(0), count(2 * day - 1), count(2 * day)]).toEqual([1, 1, 0]);
  // At time 0 the thread exists, yet no place in it can be pointed at, because `isPhotoPointRoot`
  // must also accept the photo.
  expect(currentPhotoPointTarget(buildPhotoPointIndex(chat.entries, 0), root, there)).toBeUndefined();
});

test('only what is still there can be answered', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.ask(boris, root, there);
  const before = buildPhotoPointIndex(chat.entries);
  const target = currentPhotoPointTarget(before, root, there, second);
  expect(target?.question?.entry).toBe(second);
  // Coordinates are rounded to four decimals, so 0.123456 becomes 0.1235. Without a question the
  // target holds just the thread and the point.
  expect(currentPhotoPointTarget(before, root, { x: 0.123456, y: 0 })?.point).toEqual({ x: 0.1235, y: 0 });
  const attachment = { ...root.message.attachment!, digest: 'e'.repeat(64) };
  // In turn: a point that isn't the question's, a second photo that was never added, a coordinate
  // out of range, and the same message with another picture.
  for (const missing of [
    currentPhotoPointTarget(before, root, elsewhere, second),
    currentPhotoPointTarget(before, root, { ...there, photo: 1 }),
    currentPhotoPointTarget(before, root, { x: 2, y: 0 }),
    currentPhotoPointTarget(before, { ...root, message: { ...root.message, attachment } }, there),
  ]) {
    expect(missing).toBeUndefined();
  }

  const { thread } = target!;
  expect(() => photoPointActionReply(thread, thread.questions[0]!, 'remove')).toThrow('unavailable');
  chat.say(boris, { replyTo: photoPointActionReply(thread, target!.question!, 'remove') });
  const after = buildPhotoPointIndex(chat.entries);
  expect(currentPhotoPointTarget(after, root, there, second)).toBeUndefined();
  const removed = after.threads.get(entryKey(root))!;
  // The record now sits in `removedQuestions`, and decisions are written for standing questions
  // alone.
  expect(() => photoPointActionReply(removed, removed.removedQuestions[0]!, 'agree')).toThrow('unavailable');
});

test('threads are the same in whatever order their messages arrive', () => {
  const actions: PhotoPointAction[] = ['agree', 'agree', 'agree', 'withdraw', 'remove', 'finish'];
  // Counts the seeds whose thread had a moved agreement, a removal or a finish, so that the
  // comparison can't pass on threads where nothing happened.
  const reached = { moved: 0, removed: 0, finished: 0 };
  for (let seed = 1; seed <= 200; seed++) {
    const random = createSeededRandom(seed);
    const chat = createPhotoChat();
    const roots = [chat.root(anna), chat.photo(boris)];
    const points = new Map([[roots[0]!, start]]);
    const decisions: ToolEntry[] = [];
    for (let count = 0; count < 40; count++) {
      const author = random.pick([anna, boris, vera]);
      const root = random.pick(roots);
      // Clocks differ: much of this seems older than what it answers.
      const options = { time: 50 + count + random.below(20) };
      if (random.below(5) === 0) points.set(chat.ask(author, root, there, options), there);
      const [question, point] = random.pick([...points]);
      // Any earlier decision of the author may be named, not just the current agreement, so false
      // links are tried as well.
      const own = decisions.filter(decision => decision.author === author);
      const action = random.pick(actions);
      const isLinked = own.length > 0 && (action === 'withdraw' || (action === 'agree' && random.below(3) > 0));
      // A withdrawal that names no agreement can't be written: `photoPointActionQuote` would
      // throw.
      if (action === 'withdraw' && !isLinked) continue;
      decisions.push(
        chat.decide(author, action, roots[0]!, question, point, isLinked ? random.pick(own) : undefined, options),
      );
    }
    const expected = buildPhotoPointIndex(chat.entries);
    const thread = expected.threads.get(entryKey(roots[0]!))!;
    if (thread.finished) reached.finished++;
    if (thread.removedQuestions.length) reached.removed++;
    if (responses(thread).some(({ message }) => message.replyTo!.text.includes('v2:agree'))) reached.moved++;
    for (let round = 0; round < 5; round++) {
      // The set takes the repeats out again, since a message listed twice would be dropped and
      // change the thread. What differs is the order alone.
      const shuffled = [...new Set(random.shuffledWithRepeats(chat.entries))];
      const index = buildPhotoPointIndex(shuffled);
      // Spreading the maps into arrays makes the order of threads and targets part of the
      // comparison.
      expect([...index.threads], `seed ${seed}`).toEqual([...expected.threads]);
      expect([...index.targets.keys()], `seed ${seed}`).toEqual([...expected.targets.keys()]);
    }
  }
  expect(Math.min(...Object.values(reached))).toBeGreaterThan(10);
});

test('an agreement may have moved any number of times, and in a ring', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.ask(anna, root, there);
  const moves = 20_000;
  // Times run backwards: this agreement has 20010, the first move 20009 and the last move 10.
  // Sorted by time, the whole chain stands in reverse, so the links must decide and not the clock.
  let last = chat.decide(boris, 'agree', root, root, start, undefined, { time: 10 + moves });
  for (let move = 1; move <= moves; move++) {
    // Odd moves go to the second question and even ones back to the first, so the agreement
    // changes its question at each step.
    const [question, point] = move % 2 ? ([second, there] as const) : ([root, start] as const);
    // Each seems older than the one that it moves.
    last = chat.decide(boris, 'agree', root, question, point, last, { time: 10 + moves - move });
  }
  expect(photoPointAgreed(threadOf(chat.entries, root), boris)?.entry).toBe(last);

  const ring = createPhotoChat();
  const photo = ring.root(anna);
  // Only an id, for a decision that is written after `one`. The two then name each other, neither
  // has a valid start, and no agreement counts.
  const ahead = { message: { id: idOf(3) } } as ToolEntry;
  const one = ring.decide(boris, 'agree', photo, photo, start, ahead);
  ring.decide(boris, 'agree', photo, photo, start, one);
  expect(threadOf(ring.entries, photo).agreements.size).toBe(0);
});
