/*
 * Plays photo challenges as chat messages and checks what is rebuilt from them: the text of the
 * steps, whose turn it is, when a challenge ends, what happens when members leave, and which
 * messages stay quiet. PlayedChallenge posts the start when constructed; `start` must follow
 * before anybody can answer, then come `answer` and `finish`. The steps are built from a thread,
 * by default the present one. Tests that keep an older thread and build from it play a phone that
 * hasn't yet seen the later messages.
 */
import { expect, test } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import type { Attachment } from '@/core/formats/attachment';
import type { ChatMessage, MessageRef } from '../../messages/message-records';
import { entryKey, type ToolEntry } from '../packet-text';
import { anna, asMembers, boris, expectSameInAnyOrder, gleb, PlayedChat, vera } from '../played-chat.fixture';
import { quietActivityKeys } from '../quiet-activities';
import {
  CHALLENGE_ROSTER_CHUNK,
  CHALLENGE_SNAPSHOT_CHUNK,
  type ChallengeMode,
  type ChallengePacket,
  challengeMessage,
  challengeRef,
  encodeChallenge,
  parseChallenge,
  sameChallengePacket,
} from './packet';
import { challengeNotificationKey, challengePresentation, challengeSummary } from './presentation';
import {
  challengeExample,
  challengeLaunch,
  challengeOptions,
  challengeRosterChunk,
  challengeSnapshotChunk,
  createChallengeContribution,
  createChallengeFinish,
  createChallengePlan,
} from './steps';
import { buildChallengeIndex, type ChallengeThread } from './threads';
import { canContributeChallenge, canFinishChallenge } from './turns';

const groupId = 'e'.repeat(32);
const photo: Attachment = { name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: anna, kind: 'image' };

/** A group in which a challenge is played with the steps that a client sends. */
class PlayedChallenge extends PlayedChat {
  readonly root: ToolEntry;
  /**
   * Set by `start`; until then there is nothing here to read.
   */
  launch!: ToolEntry;

  constructor(
    readonly people: readonly string[],
    mode: ChallengeMode = 'free',
    options: Partial<ChatMessage> = {},
  ) {
    super();
    // The first of `people` is the owner throughout this class, and createChallengePlan wants the
    // owner at the head of the list.
    const plan = { groupId, title: 'Закат', description: 'Покажи\nзакат', mode, owner: people[0]! };
    this.root = this.post(people[0]!, createChallengePlan({ ...plan, participants: people }), options);
  }

  /**
   * Built anew from `entries` on each read, so a thread taken earlier stays as it was.
   */
  get thread(): ChallengeThread {
    return this.index().threads.values().next().value!;
  }

  /**
   * Without `members` the key is left out altogether, and nobody is taken to have left.
   */
  index(members?: readonly string[]) {
    return buildChallengeIndex(this.entries, { groupId, ...(members && { members: asMembers(...members) }) });
  }

  /**
   * Steps that show a photo carry the packet in its caption and have plain words as their text;
   * the others carry it in the text itself.
   */
  post(author: string, packet: ChallengePacket, options: Partial<ChatMessage> = {}): ToolEntry {
    const text = encodeChallenge(packet);
    const onPhoto = packet.kind === 'start' || packet.kind === 'entry' || packet.kind === 'example';
    // A start quotes nothing, because one that answers a message begins no challenge. The other
    // steps quote the start.
    const quote = packet.kind === 'start' ? {} : challengeOptions(packet.root, 'Закат');
    const content = onPhoto ? { attachment: { ...photo, caption: text } } : {};
    // `options` comes last, so a test can replace the quote or the time.
    return this.say(author, onPhoto ? 'Фото' : text, { ...quote, ...content, ...options });
  }

  /**
   * Posts the example and the roster before the launch, since the launch refers to both. A smaller
   * `chunk` cuts the roster into more pieces than a client would.
   */
  start(chunk = CHALLENGE_ROSTER_CHUNK): this {
    const [owner] = this.people as [string];
    const root = challengeRef(this.root);
    const example = this.post(owner, challengeExample(root));
    let last: MessageRef | null = null;
    // With three people and a chunk of 2, this gives the pieces [0, 2) and [2, 3) and stops at
    // index 2, as 4 is not below 3.
    for (let index = 0; index * chunk < this.people.length; index++) {
      const members = this.people.slice(index * chunk, (index + 1) * chunk);
      // Each piece names the one before it, null for the first, so the launch needs to name only
      // the last.
      last = challengeRef(this.post(owner, challengeRosterChunk(root, members, index, last)));
    }
    this.launch = this.post(owner, challengeLaunch(root, last!, challengeRef(example)));
    return this;
  }

  answer(...members: string[]): this {
    // The thread is read again for each member, as in an ordered challenge the next turn depends
    // on the answer just posted.
    for (const member of members) this.post(member, createChallengeContribution(this.thread, member, 'Вот'));
    return this;
  }

  /** Finishes `thread` as `member` saw it. */
  finish(member: string, thread = this.thread, answers = thread.contributions): ToolEntry {
    // Both `thread` and `answers` may be older or other than the present ones, which lets a test
    // finish without answers that are already in the chat.
    const refs = answers.map(step => challengeRef(step.entry));
    let last: MessageRef | null = null;
    for (let index = 0; index * CHALLENGE_SNAPSHOT_CHUNK < refs.length; index++) {
      const chunk = refs.slice(index * CHALLENGE_SNAPSHOT_CHUNK, (index + 1) * CHALLENGE_SNAPSHOT_CHUNK);
      last = challengeRef(this.post(member, challengeSnapshotChunk(thread, member, chunk, index, last)));
    }
    // `last` is set by now: the owner's example counts as the first contribution, so there is at
    // least one piece.
    return this.post(member, createChallengeFinish(thread, member, last!));
  }
}

test('the text of a step is what other versions of the app read', () => {
  const root = { id: '1'.repeat(32), author: anna };
  expect(encodeChallenge(challengeExample(root, 'Смотри'))).toBe(
    `◉ Пример челенджа · Challenge example\n\n[RIVU:CHALLENGE:1]{"v":1,"kind":"example","root":{"id":"${root.id}","author":"${anna}"},"comment":"Смотри"}`,
  );
  const plan = { groupId, title: 'Закат', description: 'Покажи', mode: 'free' as const, owner: anna, comment: 'Жду!' };
  const start = createChallengePlan({ ...plan, participants: [anna, boris] });
  // The part before the first blank line is what people read; the comment stands there on a line
  // of its own below the description.
  expect(encodeChallenge(start).split('\n\n')[0]).toBe('◉ Челендж · Challenge\nЗакат\nПокажи\nЖду!');

  const { v, kind, ...rest } = start;
  // Same fields with `kind` and `v` at the end. Unlike an agreement, a challenge packet keeps the
  // order of its keys through encoding and parsing.
  const swapped: ChallengePacket = { ...rest, kind, v };
  // Compared as JSON, because toEqual takes no notice of the order of keys.
  expect(JSON.stringify(parseChallenge(encodeChallenge(swapped)))).toBe(JSON.stringify(swapped));
  expect(sameChallengePacket(start, swapped)).toBe(true);
  // Each change alone spoils a valid start: too few participants, a leading blank, an unknown
  // mode, an empty source, an additional key.
  for (const change of [{ participantCount: 1 }, { title: ' Закат' }, { mode: 'fast' }, { source: {} }, { more: 1 }]) {
    expect(() => encodeChallenge({ ...start, ...change } as ChallengePacket)).toThrow('Invalid challenge');
  }
  // Refused because Anna is the owner and Boris stands first.
  expect(() => createChallengePlan({ ...plan, participants: [boris, anna] })).toThrow('Invalid challenge participants');
});

test('a start rides on a photo or video, a launch on nothing', () => {
  const { root, launch } = new PlayedChallenge([anna, boris]).start();
  const { caption } = root.message.attachment!;
  // Keeps the caption of the real start, so the kind of attachment is what makes the difference.
  const file: Attachment = { ...photo, kind: 'file', mime: 'text/plain', caption };
  expect(challengeMessage(root.message)?.kind).toBe('start');
  expect(challengeMessage({ ...root.message, attachment: file })).toBeNull();
  expect(challengeMessage({ ...launch.message, attachment: { ...photo, caption: launch.message.text } })).toBeNull();
});

test('nobody waits for the turn of somebody whom the first photo can’t reach any more', () => {
  const chat = new PlayedChallenge([anna, boris, vera], 'ordered').start();
  // Changes the message in place, so threads built from now on see the expiry.
  Object.assign(chat.root.message, { remote: { createdAt: 1, expiresAt: 1000 } });
  const mayAnswer = (now: number) => [boris, vera].map(member => canContributeChallenge(chat.thread, member, now));
  // The limit itself already counts as expired: at 999 Vera still waits for Boris, at 1000 she may
  // go ahead of him.
  expect([mayAnswer(999), mayAnswer(1000)]).toEqual([
    [true, false],
    [true, true],
  ]);
  chat.answer(vera);
  // Boris is passed over but not dropped. Vera's answer counts, and the challenge stays open
  // because his is missing.
  expect(chat.thread).toMatchObject({ incomplete: false, completed: false, contributions: { length: 2 } });
});

test('a phone that was off until the server had no photos any more goes on with the others, and hears of the end', () => {
  const chat = new PlayedChallenge([anna, vera, gleb, boris], 'ordered').start().answer(vera, gleb);
  // Shows the chat as Boris has it without Vera's photo, for a given expiry of the first photo.
  const seenBy = (expiresAt: number) => {
    Object.assign(chat.root.message, { remote: { createdAt: 1, expiresAt } });
    const entries = chat.entries.filter(({ author, message }) => author !== vera || !message.attachment);
    const [thread] = buildChallengeIndex(entries, { groupId }).threads.values();
    return { thread, mayAnswer: canContributeChallenge(thread!, boris) };
  };
  const [gone, awaited] = [1000, Number.POSITIVE_INFINITY];
  // Once the photos are gone, Vera's answer can't come any more and Boris needn't wait for it.
  // While they may still come, he waits.
  expect([gone, awaited].map(time => seenBy(time).mayAnswer)).toEqual([true, false]);
  chat.finish(anna);
  // The finish covers Vera's answer too, but it is accepted without it; the two contributions are
  // those of Anna and Gleb.
  expect(seenBy(gone)).toMatchObject({ thread: { completed: true, contributions: [{}, {}] }, mayAnswer: false });
  // As long as the missing answer may still arrive, the end isn't shown.
  expect(seenBy(awaited)).toMatchObject({ thread: { completed: false } });
});

test('a challenge of many people runs from its start to its finish', () => {
  const people = Array.from({ length: 41 }, (_, index) => keyOf(index + 1));
  const [owner, second] = people as [string, string];
  const chat = new PlayedChallenge(people);
  expect(challengeSummary(chat.thread)).toMatchObject({ launched: false, uncertain: true });
  chat.start();
  expect(chat.thread.participants).toEqual(people);
  // The owner has already contributed with the example.
  expect([canContributeChallenge(chat.thread, owner), canContributeChallenge(chat.thread, second)]).toEqual([
    false,
    true,
  ]);

  // The second person answers last, so the order of answers differs from the order of the roster
  // and the check below can tell them apart.
  chat.answer(...people.slice(2), second);
  const { thread } = chat;
  // Everybody has answered, which completes the challenge by itself; `completion` is there only
  // after a finish has been posted.
  expect([thread.completed, thread.completion]).toEqual([true, undefined]);
  expect(thread.contributions.map(step => step.entry.author)).toEqual([owner, ...people.slice(2), second]);
  const finish = chat.finish(second);
  expect(chat.thread.completion?.entry).toBe(finish);
  expect(canFinishChallenge(chat.thread, owner)).toBe(false);

  const { index, hidden, completions, rootOf } = challengePresentation(chat.entries, { groupId });
  const visible = chat.entries.filter(entry => !hidden.has(`${entry.author}:${entry.message.id}`));
  // Example, roster, launch, answers and snapshot pieces all fold into the start and the finish.
  expect(visible).toEqual([chat.root, finish]);
  expect([completions.size, rootOf.size]).toEqual([1, chat.entries.length]);
  // Until a film of it is here, nobody reads of the end.
  const late = chat.entries.filter(({ author }) => author !== people[5]);
  // The finish stays hidden while an answer it covers is missing from this phone.
  expect(challengePresentation(late, { groupId }).hidden).toContain(`${second}:${finish.message.id}`);
  const root = `${owner}:${chat.root.message.id}`;
  // The start gives no key; the launch and the finish get different ones under the same root.
  expect([chat.root, chat.launch, finish].map(entry => challengeNotificationKey(entry, index))).toEqual([
    undefined,
    `challenge:launch:${root}`,
    `challenge:finish:${root}`,
  ]);
  expectSameInAnyOrder(chat.entries, entries => buildChallengeIndex(entries, { groupId }));
});

test('in an ordered challenge people answer in turn', () => {
  const chat = new PlayedChallenge([anna, vera, boris], 'ordered').start();
  expect([boris, vera].map(member => canContributeChallenge(chat.thread, member))).toEqual([false, true]);
  // Taken while it is Vera's turn. The packet doesn't name its author, so below it can be posted
  // as Boris's.
  const early = createChallengeContribution(chat.thread, vera);
  chat.answer(vera, boris);
  expect(chat.thread).toMatchObject({ completed: true, incomplete: false });

  const hasty = new PlayedChallenge([anna, vera, boris], 'ordered').start();
  // Boris answers before his turn. The packet fits this chat because both were played alike up to
  // here.
  hasty.post(boris, early);
  expect(() => hasty.answer(boris)).toThrow('not ready');
  // Once Vera has answered, the early answer falls into its place and Boris needn't send another.
  expect(hasty.answer(vera).thread).toMatchObject({ completed: true, incomplete: false });
});

const people = [anna, boris, vera];
/**
 * A function, since the cases change the chat they get and each needs a fresh one.
 */
const play = () => new PlayedChallenge(people).start();
/**
 * Without a launch that counts there is no roster either, so the participants are empty.
 */
const unlaunched = { incomplete: true, participants: [] };
test.each<[string, () => PlayedChallenge, Partial<ChallengeThread>]>([
  [
    'two launches',
    () => {
      const chat = play();
      // The same packet in a second message: equal content doesn't save it, two launches are a
      // conflict.
      chat.post(anna, challengeMessage(chat.launch.message)!);
      return chat;
    },
    { ...unlaunched, conflict: true },
  ],
  [
    'a roster in pieces that are too small',
    () => new PlayedChallenge(people).start(2),
    { ...unlaunched, conflict: false },
  ],
  [
    'a second answer',
    () => {
      const chat = play();
      const answer = createChallengeContribution(chat.thread, boris);
      const other = chat.post(boris, answer);
      chat.answer(vera);
      chat.finish(vera);
      // A copy dated before the answer that the finish covers. It must not push that answer out,
      // so the completion and the three contributions remain.
      chat.post(boris, answer, { time: other.message.time - 1 });
      return chat;
    },
    { completion: {} as never, contributions: [{}, {}, {}] as never },
  ],
  [
    'a deleted answer',
    () => {
      const chat = play().answer(boris);
      chat.entries = chat.without(chat.entries.at(-1)!);
      return chat;
    },
    { incomplete: true, conflict: false },
  ],
  [
    'an answer that is there twice',
    () => {
      const chat = play().answer(boris);
      // The very same entry twice, unlike two messages with equal packets, makes the history
      // incomplete.
      chat.entries.push(chat.entries.at(-1)!);
      return chat;
    },
    { incomplete: true, conflict: false },
  ],
  [
    'an answer from somebody else',
    () => {
      const chat = play();
      // Gleb isn't on the roster. His message is ignored and does no harm to the history.
      chat.post(gleb, createChallengeContribution(chat.thread, boris));
      return chat;
    },
    { incomplete: false, conflict: false },
  ],
  [
    'two finishes with other answers',
    () => {
      const chat = play().answer(boris);
      const before = chat.thread;
      chat.answer(vera);
      const after = chat.thread;
      // Anna's finish covers two answers and Boris's covers three. The thread keeps all three and
      // reports no conflict.
      chat.finish(anna, before);
      chat.finish(boris, after);
      return chat;
    },
    { conflict: false, completed: true, contributions: [{}, {}, {}] as never },
  ],
])('a challenge with %s', (_, build, expected) => {
  const chat = build();
  expect(chat.thread).toMatchObject(expected);
  expectSameInAnyOrder(chat.entries, entries => buildChallengeIndex(entries, { groupId }));
});

test('the earliest of finishes with the same answers counts, and nothing after it', () => {
  const chat = play().answer(boris);
  const before = chat.thread;
  const early = chat.finish(anna);
  const [root, ...others] = before.contributions;
  // A second finish with the same answers neither replaces the first nor causes a conflict.
  chat.finish(anna, before, [root!, ...others.reverse()]);
  // Built from the thread before the end but posted after it, so it adds no contribution.
  const late = chat.post(vera, createChallengeContribution(before, vera));
  expect(chat.thread).toMatchObject({ completed: true, conflict: false, completion: { entry: early } });
  expect(chat.thread.contributions).toHaveLength(2);
  const { hidden } = challengePresentation(chat.entries, { groupId });
  // The late answer stays visible as a message of its own, while the second finish is hidden.
  expect(chat.entries.filter(entry => !hidden.has(entryKey(entry)))).toEqual([chat.root, early, late]);
  expect(() => createChallengeFinish(before, boris, challengeRef(early))).toThrow('Challenge cannot be completed');
});

test('whoever deletes a step that never counted spoils nothing', () => {
  const twice = play();
  const answer = createChallengeContribution(twice.thread, boris);
  twice.post(boris, answer);
  const other = twice.post(boris, answer);
  // Only the second copy goes. The first one had the place, so nothing that counted is lost.
  twice.entries = twice.without(other);
  expect(twice.thread).toMatchObject({ incomplete: false, contributions: [{}, {}] });

  const ended = play();
  const late = createChallengeContribution(ended.thread, boris);
  ended.finish(anna);
  // This answer came after the finish, so its deletion leaves no gap, unlike that of an answer in
  // a running challenge.
  ended.entries = ended.without(ended.post(boris, late));
  expect(ended.thread).toMatchObject({ incomplete: false, completed: true });
});

test('only a start of this group that answers nothing begins a challenge', () => {
  const replyTo = { id: '9'.repeat(32), author: boris, text: 'Привет' };
  // Here `options` puts a quote on the start, which otherwise has none.
  expect(new PlayedChallenge(people, 'free', { replyTo }).index().threads.size).toBe(0);
  const chat = play();
  expect(buildChallengeIndex(chat.entries, { groupId: 'f'.repeat(32) }).threads.size).toBe(0);
});

test.each<ChallengeMode>(['free', 'ordered'])('who leaves a challenge is passed over (%s)', mode => {
  const chat = new PlayedChallenge([anna, boris, vera, gleb], mode).start();
  /** Boris has left since, and may have come back. */
  const since = (joinedAt?: number) => {
    // With no time, Boris is missing from the members; with one, he is a member who joined then.
    const back = joinedAt === undefined ? [] : [{ publicKey: boris, joinedAt }];
    const members = [...asMembers(anna, vera, gleb), ...back];
    return [...buildChallengeIndex(chat.entries, { groupId, members }).threads.values()][0]!;
  };
  const mayAnswer = (thread: ChallengeThread) => [boris, vera].map(person => canContributeChallenge(thread, person));
  const { time } = chat.launch.message;
  // Joining even one unit after the launch counts as having left the challenge: Boris may not
  // answer, and Vera doesn't wait for him.
  expect([mayAnswer(since()), mayAnswer(since(time + 1))]).toEqual([
    [false, true],
    [false, true],
  ]);
  // Joined exactly at the launch, he still takes part. Vera then has to wait for him in an ordered
  // challenge but not in a free one.
  expect(mayAnswer(since(time))).toEqual([true, mode === 'free']);
  // Boris has answered just before he left, which Vera couldn't know.
  const meanwhile = createChallengeContribution(since(), vera);
  // `answer` reads the thread without a member list, in which Boris still has his turn.
  chat.answer(boris);
  chat.post(vera, meanwhile);
  // His answer counts although he has left, and Vera's stands beside it though it was built
  // without knowing of his. Gleb is still to come.
  expect(since()).toMatchObject({ incomplete: false, completed: false, contributions: [{}, {}, {}] });
  chat.post(gleb, createChallengeContribution(since(), gleb));
  expect(since()).toMatchObject({ completed: true });

  const other = new PlayedChallenge([anna, boris, vera], mode).start();
  const [left] = other.index([anna, vera]).threads.values();
  other.post(vera, createChallengeContribution(left!, vera));
  const [done] = other.index([anna, vera]).threads.values();
  expect(done).toMatchObject({ completed: true, contributions: [{}, {}] });
  // With Boris gone, the two who stayed are enough to complete it, yet it is the owner who may
  // finish and not Vera.
  expect([anna, vera].map(person => canFinishChallenge(done!, person))).toEqual([true, false]);
});

test('of a challenge only launch and finish are news, and what does not fit in', () => {
  // Returns the kinds of the messages that are not quiet. `from` drops the beginning of the chat,
  // as for somebody who joined later.
  const news = ({ entries }: PlayedChallenge, from = 0) => {
    const quiet = quietActivityKeys(entries.slice(from), groupId);
    const loud = entries.slice(from).filter(entry => !quiet.has(`${entry.author}:${entry.message.id}`));
    return loud.map(({ message }) => challengeMessage(message)?.kind);
  };
  const crowd = Array.from({ length: 41 }, (_, index) => keyOf(index + 1));
  const long = new PlayedChallenge(crowd).start().answer(...crowd.slice(1));
  const { thread } = long;
  long.finish(crowd[1]!);
  expect(news(long)).toEqual(['launch', 'finish']);
  // Built from the thread before the first finish, so it brings the same end once more and isn't
  // news.
  long.finish(crowd[0]!, thread);
  expect(news(long)).toEqual(['launch', 'finish']);
  // Without a group there are no challenges to recognise, so nothing is quiet.
  expect(quietActivityKeys(long.entries).size).toBe(0);
  // Who came after the beginning only sees photos.
  expect(new Set(news(long, 1))).toEqual(new Set(['example', 'entry']));

  // An answer that came after the end stands among the messages.
  const late = new PlayedChallenge(people).start();
  const answer = createChallengeContribution(late.thread, vera);
  late.finish(anna);
  late.post(vera, answer);
  // The answer came after the finish and belongs to no place in the challenge, so it is not
  // silenced.
  expect(news(late)).toEqual(['launch', 'finish', 'entry']);
});
