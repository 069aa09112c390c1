/*
 * Checks how a voice message and the questions at its moments are heard in turn, with a fake
 * player whose sound is the string `heard` and whose position is a plain number. The tests call
 * `progress` and `ended` themselves, in place of a real player. Everything is built anew before
 * each test, and `listening` reads `thread` through a function, so that a test can replace the
 * discussion halfway.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { VoiceDiscussionQuestion, VoiceDiscussionThread } from './discussion-index';
import { createListening, type Listening } from './listening';

/**
 * With `seconds` it is a voice message without text, and without them a text that reads like its
 * id. Spreading undefined adds no `voice` at all.
 */
const entry = (id: string, seconds?: number): ToolEntry => ({
  author: 'anna',
  message: {
    id,
    from: 'peer',
    text: seconds ? '' : id,
    time: 1,
    status: 'delivered',
    ...(seconds && { voice: { mime: 'audio/mp4', duration: seconds * 1000, bytes: 9 } }),
  },
});
const question = (id: string, seconds: number, voice?: number, ...answers: ToolEntry[]): VoiceDiscussionQuestion => ({
  entry: entry(id, voice),
  atMs: seconds * 1000,
  answers,
});

let thread: VoiceDiscussionThread;
let listening: Listening;
/** What is heard, and from which second. */
let heard: string;
let position: number;
beforeEach(() => {
  // Two questions share the fifth second, so they form one insertion of three items: spoken,
  // answer, also here. The last question stands at the very end of the 20 seconds.
  thread = {
    root: entry('root', 20),
    questions: [question('spoken', 5, 2, entry('answer', 3)), question('also here', 5), question('last', 20, 2)],
  };
  heard = '';
  position = 7500;
  // Silence is the empty string, and `isPlaying` follows from it. The position is the same for
  // whichever clip is asked about.
  const player = {
    play: (clip: ToolEntry, from: number) => (heard = `${clip.message.id} ${from / 1000}`),
    pause: () => (heard = ''),
    isPlaying: () => heard !== '',
    positionMs: () => position,
  };
  listening = createListening(() => thread, player, 0, undefined);
});

test('with the discussion, all that was said at a moment is heard there, once', () => {
  listening.choose(true);
  listening.toggle();
  expect(heard).toBe('root 0');
  listening.progress(4900);
  expect(heard).toBe('root 0');
  listening.progress(5100);
  expect(heard).toBe('spoken 0');
  listening.ended();
  expect(heard).toBe('answer 0');
  listening.ended();
  // A text waits until it was read.
  expect([heard, listening.current().insertion?.index]).toEqual(['', 2]);
  listening.next();
  expect(heard).toBe('root 5');
  // Resumed at 5000, the message passes the same moment again, but both questions there already
  // count as heard.
  listening.progress(5200);
  expect(heard).toBe('root 5');

  // The end makes due whatever is left, even a question at the full length. After it the message
  // isn't resumed, as 20000 is no less than its duration.
  listening.ended();
  expect(heard).toBe('last 0');
  listening.ended();
  expect([heard, listening.current().insertion]).toEqual(['', undefined]);

  // Going back to 3000 makes the questions from there on due again.
  listening.seek(3000);
  listening.toggle();
  listening.progress(5100);
  expect(heard).toBe('spoken 0');
  listening.skip();
  expect(heard).toBe('root 5');

  listening.choose(false);
  listening.seek(0);
  listening.toggle();
  // What lies behind isn't gone back to.
  listening.choose(true);
  // Switched on at 7500, the discussion counts both questions at 5000 as past, so nothing is
  // inserted at 7600.
  listening.progress(7600);
  expect(heard).toBe('root 0');
});

test('a moment is a whole second of the voice message, and a pause keeps it', () => {
  // 14900 is cut to 14000, -5 becomes -1000 and is raised to 0, and 99000 is lowered to the
  // duration.
  const moments = [14_900, -5, 99_000].map(ms => {
    listening.seek(ms);
    return listening.current().atMs;
  });
  expect(moments).toEqual([14_000, 0, 20_000]);
  listening.seek(2000);
  listening.toggle();
  expect(heard).toBe('root 2');
  listening.toggle();
  expect([heard, listening.current().atMs]).toEqual(['', 7500]);
  // A recording may last a little longer than its message says.
  position = 20_300;
  // The first toggle plays on, the second stores the position, and 20300 is held to 20000.
  for (const _ of ['on', 'off']) listening.toggle();
  expect(listening.current().atMs).toBe(20_000);
});

test('whoever speaks or writes while they listen does so about what they have just heard', () => {
  for (const begin of ['rest', 'pause'] as const) {
    listening.seek(2000);
    listening.toggle();
    listening[begin]();
    expect([heard, listening.current().atMs]).toEqual(['', 7500]);
  }
  // Of an answer only the voice message's own moment counts.
  listening.play(thread.questions[0]!.answers[0]!);
  // The position now belongs to the answer, so the stored 7500 must stay and not become 1000.
  position = 1000;
  listening.rest();
  expect(listening.current()).toMatchObject({ atMs: 7500, clip: thread.root });
});

test('what is deleted is neither heard on nor answered', () => {
  // Its key is both the clip and the chosen question, so one deletion has to end the sound and
  // clear the choice. The second `follow` has nothing left to report.
  const [spoken, ...others] = thread.questions;
  listening.answer(spoken!);
  expect(listening.current()).toMatchObject({ atMs: 5000, question: 'anna:spoken' });
  listening.play(spoken!.entry);
  thread = { ...thread, questions: others };
  expect(listening.follow()).toBe(false);
  expect([heard, listening.current().question, listening.current().clip]).toEqual(['', undefined, thread.root]);
  expect(listening.follow()).toBe(true);
});
