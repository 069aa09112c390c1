/*
 * Plays rhythms message by message and checks the packet text, the threads built from it and the
 * sound. PlayedRhythm begins with a root by Anna and adds parts through addSharedRhythmPart, so
 * valid steps take the same path as in the app. Broken histories come from overriding packet
 * fields or changing the entries, and each history must give the same index in any order.
 */
import { expect, test } from 'vitest';
import { anna, asMembers, boris, expectSameInAnyOrder, gleb, PlayedChat, vera } from '../played-chat.fixture';
import {
  canonicalRhythmHits,
  encodeSharedRhythm,
  parseSharedRhythm,
  type RhythmHit,
  type RhythmPacket,
} from './packet';
import { addSharedRhythmPart, buildSharedRhythmIndex, createSharedRhythm, type RhythmThread } from './threads';
import { renderSharedRhythmWav } from './wav';

/**
 * Neither the members nor the hits are in their written order, so the expected text below also
 * proves the sorting.
 */
const members = asMembers(vera, boris, anna);
const hits: RhythmHit[] = [
  { step: 4, pad: 1 },
  { step: 0, pad: 3 },
];

class PlayedRhythm extends PlayedChat {
  /**
   * Field initializers run after those of the base class, so `entries` already exists when the
   * root is said.
   */
  readonly root = this.say(anna, encodeSharedRhythm(createSharedRhythm('Утро', hits, members, anna)));

  /**
   * Built anew from the entries at each reading; a thread kept in a variable doesn't see later
   * parts.
   */
  get thread(): RhythmThread {
    return buildSharedRhythmIndex(this.entries, members).threads.values().next().value!;
  }

  /**
   * An older `thread` makes a part that follows a stale end, and `change` spoils a packet after
   * addSharedRhythmPart has approved it.
   */
  add(author: string, change: Partial<RhythmPacket> = {}, thread = this.thread) {
    const { packet, options } = addSharedRhythmPart(thread, author, hits);
    return this.say(author, encodeSharedRhythm({ ...packet, ...change }), options);
  }
}

test('the text of a part is what other versions of the app read', () => {
  const packet = createSharedRhythm('Утро', hits, members, anna);
  const text = encodeSharedRhythm(packet);
  expect(text).toBe(
    `🎵 Твой ритм · Your rhythm\nУтро\n1 · 4 s · 120 BPM\n\n[RIVU:RHYTHM:1]{"v":1,"kind":"beat","root":null,"previous":null,"layer":0,"title":"Утро","participants":["${anna}","${boris}","${vera}"],"hits":[{"step":0,"pad":3},{"step":4,"pad":1}]}`,
  );
  expect(parseSharedRhythm(text)).toEqual(packet);
  // The same hit with its keys swapped is refused: other spellings of the same data are no packet.
  expect(parseSharedRhythm(text.replace('{"step":0,"pad":3}', '{"pad":3,"step":0}'))).toBeNull();
  // Layer 1 needs references, and this packet still has the null ones of a root.
  expect(() => encodeSharedRhythm({ ...packet, layer: 1 })).toThrow('Invalid rhythm');
  expect(() => canonicalRhythmHits([hits[0], hits[0]])).toThrow('Duplicate rhythm hit');
  expect(() => createSharedRhythm('Утро', hits, members, gleb)).toThrow('Invalid rhythm participants');
});

test('each participant adds one part to the last one', () => {
  const chat = new PlayedRhythm();
  chat.add(vera);
  expect(() => chat.add(vera)).toThrow('Rhythm history changed');
  const last = chat.add(boris);
  expect(chat.thread).toMatchObject({
    current: { entry: last },
    conflict: false,
    incomplete: false,
    membersChanged: false,
  });
  expectSameInAnyOrder(chat.entries, entries => buildSharedRhythmIndex(entries, members));
});

test.each<[string, (chat: PlayedRhythm) => unknown, Partial<RhythmThread>]>([
  [
    'two second parts',
    chat => {
      // Read once, before either part is added, so that both claim layer 1. Reading it again for
      // Vera would put her part after Boris's.
      const { thread } = chat;
      chat.add(boris, {}, thread);
      chat.add(vera, {}, thread);
    },
    { conflict: true },
  ],
  ['a part under another title', chat => chat.add(boris, { title: 'Вечер' }), { incomplete: true, conflict: false }],
  ['a deleted part', chat => (chat.entries = chat.without(chat.add(boris))), { incomplete: true }],
  ['a part that is there twice', chat => chat.entries.push(chat.add(boris)), { incomplete: true }],
])('a rhythm with %s', (_, play, expected) => {
  const chat = new PlayedRhythm();
  play(chat);
  // toMatchObject also compares the length of arrays, so in each case nothing but the root remains
  // in the chain.
  expect(chat.thread).toMatchObject({ ...expected, parts: [{ entry: chat.root }] });
  expectSameInAnyOrder(chat.entries, entries => buildSharedRhythmIndex(entries, members));
});

test('a mix becomes a WAV file in which loud mixes are turned down and quiet ones stay', () => {
  // Step 15 begins at sample 60,000 of 64,000, so the bell, 5,120 samples long, is cut at 4,000.
  const bell = { step: 15, pad: 3 };
  const quiet = renderSharedRhythmWav([{ step: 0, pad: 2 }]);
  const loud = renderSharedRhythmWav([bell, bell, bell, bell]);
  expect(Buffer.from(loud.subarray(0, 44)).toString('hex')).toBe(
    '52494646' +
      '24f40100' +
      '57415645' +
      '666d7420' +
      '10000000' +
      '0100' +
      '0100' +
      '803e0000' +
      '007d0000' +
      '0200' +
      '1000' +
      '64617461' +
      '00f40100',
  );
  const peak = (file: Uint8Array) =>
    new Int16Array(file.buffer, 44).reduce((most, one) => Math.max(most, Math.abs(one)), 0);
  // 4 seconds of 16,000 samples at two bytes each are 128,000 bytes, after a header of 44.
  expect(quiet).toHaveLength(128_044);
  expect(Math.abs(peak(loud) - 32_767 / 2)).toBeLessThan(1);
  expect(peak(quiet)).toBeGreaterThan(5000);
  // A tick is at most 0.25 of full scale, below the 0.5 from which mixes are turned down.
  expect(peak(quiet)).toBeLessThan(0.25 * 32_767);
  expect(() => renderSharedRhythmWav([])).toThrow('Invalid rhythm mix');
  expect(() => renderSharedRhythmWav([{ step: 16, pad: 0 }])).toThrow('Invalid rhythm hit');
});
