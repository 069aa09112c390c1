/*
 * Takes places to their one-line geo text and back. Points are formatted, parsed and formatted
 * again, and the same text must come out; lines just outside the grammar or the ranges must read
 * as null; and a message that is deleted or carries a contact yields no place.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { formatStaticPlace, parseStaticPlace, staticPlaceMessage } from '@/model/messages/place-text';

const place = (latitude: number, longitude: number, accuracy: number) => ({ latitude, longitude, accuracy });

// Rounding shows here: 12.04 metres travel as 12, 5.25 as 5.3, and -0.0000001 rounds to -0, which
// is written as 0. A caption of blanks adds no second line.
test.each<[string, ReturnType<typeof place>, string]>([
  ['geo:55.75582,37.6173;u=12', place(55.75582, 37.6173, 12.04), ''],
  ['geo:-33.8688,151.2093;u=5.3\nу входа', place(-33.8688, 151.2093, 5.25), 'у входа'],
  ['geo:0,0;u=0', place(-0.0000001, 0, 0), '   '],
  ['geo:90,180;u=20000000\na\nb', place(90, 180, 20_000_000), 'a\nb'],
])('%s travels', (text, point, caption) => {
  expect(formatStaticPlace(point, caption)).toBe(text);
  const read = parseStaticPlace(text)!;
  expect(read.caption).toBe(caption.trim());
  expect(formatStaticPlace(read.point, read.caption)).toBe(text);
});

// Ranges are checked before rounding, so 90.0000001 fails although six digits would make it 90.
test.each([
  'geo:90.0000001,0;u=1',
  'geo:0,180.5;u=1',
  'geo:0,0;u=20000000.04',
  'geo:055.1,1;u=1',
  'geo:1,1;u=-1',
  'geo:+1,1;u=1',
  'geo:1, 1;u=1',
  'geo:1e1,1;u=1',
  'geo:1.1234567890123,1;u=1',
  'geo:1,2;u=3\r',
  'geo:1,2;u=3\na\tb',
  `geo:1,2;u=3\n${'a'.repeat(2001)}`,
])('%j is a text', text => expect(parseStaticPlace(text)).toBeNull());

// A live location is refused for its extra fields, even for an inherited one: `stoppedAt` sits on
// the prototype here, where a look at own keys alone would miss it.
test('what is no place of its own is neither written nor read as one', () => {
  const live = { ...place(1, 2, 3), updatedAt: 5 };
  for (const [point, caption] of [
    [live, ''],
    [Object.assign(Object.create({ stoppedAt: 1 }), place(1, 2, 3)), ''],
    [place(91, 2, 3), ''],
    [place(1, 2, 3), 'a\tb'],
    [place(1, 2, 3), 'a'.repeat(2001)],
  ] as const) {
    expect(() => formatStaticPlace(point, caption)).toThrow('Неверные геоданные.');
  }
  const message: ChatMessage = { id: '1', from: 'peer', text: 'geo:1,2;u=3', time: 1, status: 'delivered' };
  expect(staticPlaceMessage(message)?.point).toEqual(place(1, 2, 3));
  const contact = { name: 'A', publicKey: 'b' };
  for (const more of [{ deleted: true }, { sharedContact: contact }]) {
    expect(staticPlaceMessage({ ...message, ...more })).toBeNull();
  }
});
