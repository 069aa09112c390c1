/*
 * Times how long the index of each kind of activity takes to build from a chat of at least 50,000
 * messages. For each kind, fill repeats one complete activity among ordinary messages, and measure
 * sets the index builder against a plain text search over the same chat. The activities are played
 * with the model's own functions: where a step needs the thread, the steps so far are indexed
 * first. Each chat is ready before its timing starts, and the measurements are awaited one by one
 * so that they don't disturb each other. A separate check of films in a challenge comes last.
 */
import { idOf } from '@/basics/numbered-ids.fixture';
import { advanceAgreement, buildAgreementIndex, createAgreement, encodeAgreement } from '@/model/activities/agreement';
import { challengeRef, encodeChallenge } from '@/model/activities/challenge/packet';
import {
  challengeLaunch,
  challengeOptions,
  challengeRosterChunk,
  createChallengeContribution,
  createChallengePlan,
} from '@/model/activities/challenge/steps';
import { buildChallengeIndex } from '@/model/activities/challenge/threads';
import {
  advanceChooseTogether,
  buildChooseTogetherIndex,
  createChooseTogether,
  encodeChooseTogether,
} from '@/model/activities/choose-together';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { advanceExperiment, createExperiment } from '@/model/activities/experiment/steps';
import { buildExperimentIndex } from '@/model/activities/experiment/threads';
import { buildHandoffs, encodeHandoff, handoffResponse } from '@/model/activities/handoff';
import type { ToolEntry } from '@/model/activities/packet-text';
import { encodeSharedRhythm } from '@/model/activities/rhythm/packet';
import { addSharedRhythmPart, buildSharedRhythmIndex, createSharedRhythm } from '@/model/activities/rhythm/threads';
import type { ChatMessage, ReplyReference } from '@/model/messages/message-records';
import { watchFilms } from './challenge-films';
import { compare, judge } from './compare';

const LONG = 50_000;
const NOW = 1_760_000_000_000;
const people = ['a', 'b', 'c'].map(letter => letter.repeat(64));
const [anna, boris, vera] = people as [string, string, string];
const members = people.map(publicKey => ({ publicKey }));
const groupId = 'd'.repeat(32);

/**
 * Shared by all the chats, so no number is given out twice in a run, and each message is a
 * millisecond later than the one made before it.
 */
let count = 0;
function say(author: string, text: string, replyTo?: ReplyReference, options: Partial<ChatMessage> = {}): ToolEntry {
  count++;
  const id = idOf(count);
  // `options` is spread last and may replace any of the defaults.
  const message: ChatMessage = { id, from: 'peer', text, status: 'delivered', time: NOW + count, ...options };
  if (replyTo) message.replyTo = replyTo;
  return { author, message };
}

/** A chat in which 1 % of the messages belong to activities of one kind. `play` is one whole activity. */
function fill(play: () => ToolEntry[]): ToolEntry[] {
  const entries: ToolEntry[] = [];
  while (entries.length < LONG) {
    const steps = play();
    entries.push(...steps);
    // Follows the length of the activity: 5 steps bring 495 plain messages, so 100 rounds fill the
    // chat exactly. The total is checked only between rounds, which keeps the last activity whole:
    // with 6 steps a round has 600 messages and the chat ends at 50,400.
    for (let plain = steps.length * 99; plain > 0; plain--) {
      entries.push(say(people[plain % 3]!, `Сообщение ${plain}: увидимся завтра у входа?`));
    }
  }
  // As a chat comes from its storage.
  return JSON.parse(JSON.stringify(entries));
}

async function measure(name: string, tag: string, entries: ToolEntry[], build: () => unknown): Promise<void> {
  const marker = `\n\n[RIVU:${tag}:1]`;
  // At most 5 times a bare pass that looks for the marker in each text.
  await compare(name, {
    wanted: 1 / 5,
    // Looks at `text` alone. The packets that a challenge carries in its captions are passed over,
    // for this is a yardstick of time and not of what is found.
    baseline: () => {
      let found = 0;
      for (const { message } of entries) if (message.text.includes(marker)) found++;
      return found;
    },
    candidate: build,
  });
}

/**
 * Fits only an index over the steps of a single activity, where the first thread is the one being
 * played. An empty index would give undefined in spite of the `!`.
 */
const first = <Thread>({ threads }: { threads: Map<string, Thread> }) => threads.values().next().value!;

const challenges = fill(() => {
  // Makes an image attachment, whatever its name says. The packet travels in the caption, while
  // the text of the message stays an ordinary word.
  const video = (caption: string): Partial<ChatMessage> => ({
    attachment: { name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: anna, kind: 'image', caption },
  });
  const plan = { groupId, title: 'Закат', description: 'Покажи закат', mode: 'free' as const };
  const start = createChallengePlan({ ...plan, participants: people, owner: anna });
  const root = say(anna, 'Фото', undefined, video(encodeChallenge(start)));
  const { replyTo } = challengeOptions(challengeRef(root), start.title);
  // Root, roster and launch have to be said in this order: a reference is taken from a finished
  // entry, and the launch points to both of the others.
  const roster = say(anna, encodeChallenge(challengeRosterChunk(challengeRef(root), people, 0, null)), replyTo);
  const launch = say(anna, encodeChallenge(challengeLaunch(challengeRef(root), challengeRef(roster))), replyTo);
  const thread = first(buildChallengeIndex([root, roster, launch], { groupId }));
  // Both answers start from the same thread, built once after the launch, so neither takes account
  // of the other.
  const answers = [boris, vera].map(member =>
    say(member, 'Фото', replyTo, video(encodeChallenge(createChallengeContribution(thread, member, 'Вот')))),
  );
  return [root, roster, launch, ...answers];
});
await measure('challenges', 'CHALLENGE', challenges, () => buildChallengeIndex(challenges, { groupId, members }));

const experiments = fill(() => {
  const start = createExperiment('surprise', 'День рождения', 'Никому!', ['Торт', 'Шары', 'Музыка'], members, anna);
  const steps = [say(anna, encodeExperiment(start))];
  // The first two actors add an item each, the next three claim items 0, 1 and 2. With the opening
  // message that makes 6 steps.
  for (const [index, actor] of [anna, boris, vera, anna, boris].entries()) {
    // Indexed anew in each round, so that an actor builds on what the others have just done.
    const thread = first(buildExperimentIndex(steps, members));
    const input =
      index < 2 ? { action: 'add' as const, text: `Дело ${index}` } : { action: 'claim' as const, index: index - 2 };
    const { packet, options } = advanceExperiment(thread, actor, input);
    steps.push(say(actor, encodeExperiment(packet), options.replyTo));
  }
  return steps;
});
await measure('experiments', 'EXPERIMENT', experiments, () => buildExperimentIndex(experiments, members));

const choices = fill(() => {
  const steps = [say(anna, encodeChooseTogether(createChooseTogether('Куда?', ['Лес', 'Море'], members, anna)))];
  // Anna answers too, although she asked, which makes four messages.
  for (const actor of people) {
    const { packet, options } = advanceChooseTogether(
      first(buildChooseTogetherIndex(steps, members)),
      actor,
      [3, 0],
      1,
    );
    steps.push(say(actor, encodeChooseTogether(packet), options.replyTo));
  }
  return steps;
});
await measure('shared choices', 'CHOOSE', choices, () => buildChooseTogetherIndex(choices, members));

const handoffs = fill(() => {
  // The bag names this message by its id, so it has to be said first. It holds no packet, yet fill
  // counts it as a step of the activity.
  const item = say(anna, 'Ключи у соседа');
  const items = [{ id: item.message.id, kind: 'text' as const, label: 'Ключи' }];
  const steps = [item, say(anna, encodeHandoff({ v: 1, kind: 'bag', title: 'Цветы', note: 'Полить', items }))];
  for (const responder of [boris, vera]) {
    // buildHandoffs hands over its threads directly, not under `threads`, so `first` doesn't fit
    // here.
    const thread = buildHandoffs(steps).values().next().value!;
    const { text, options } = handoffResponse(thread, responder, 'accept', '');
    steps.push(say(responder, text, options.replyTo));
  }
  return steps;
});
await measure('handoffs', 'HANDOFF', handoffs, () => buildHandoffs(handoffs));

const rhythms = fill(() => {
  // The same four hits serve for the opening and for both added parts.
  const hits = [0, 4, 8, 12].map(step => ({ step, pad: 0 }));
  const steps = [say(anna, encodeSharedRhythm(createSharedRhythm('Утро', hits, members, anna)))];
  for (const actor of [boris, vera]) {
    const { packet, options } = addSharedRhythmPart(first(buildSharedRhythmIndex(steps, members)), actor, hits);
    steps.push(say(actor, encodeSharedRhythm(packet), options.replyTo));
  }
  return steps;
});
await measure('rhythms', 'RHYTHM', rhythms, () => buildSharedRhythmIndex(rhythms, members));

const agreements = fill(() => {
  const plan = createAgreement('Дача', 'В субботу в девять', members, anna);
  const steps = [say(anna, encodeAgreement(plan))];
  // Whoever proposed the plan confirms it like the others.
  for (const actor of people) {
    const { packet, options } = advanceAgreement(first(buildAgreementIndex(steps, members)), actor, 'confirm');
    steps.push(say(actor, encodeAgreement(packet), options.replyTo));
  }
  return steps;
});
await measure('agreements', 'AGREEMENT', agreements, () => buildAgreementIndex(agreements, members));

const { times, players } = await watchFilms();
judge('the first picture of the next film in a challenge, against a bare video element', 1 / 1.5, times);
// Independent of the times: a second player fails the run even if the pictures came quickly.
if (players > 1) throw new Error('A challenge holds more than one player.');
