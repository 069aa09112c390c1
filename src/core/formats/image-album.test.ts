/*
 * Checks how photos of a timeline are gathered into albums, and how an album is then laid out and
 * given one status. The grouping cases share a table: each row builds messages with `photo` and
 * lists the albums expected, and the test body compares all three collections of the grouping with
 * that list. The photos date from 2024, so nothing is still awaited there and a lone photo forms
 * no album. Only the test of places uses the present time.
 */
import { expect, test } from 'vitest';
import {
  type AlbumMessage,
  albumMessageStatus,
  imageAlbumGroups,
  imageAlbumPlaces,
  imageAlbumRows,
} from './image-album';
import { photoPointPhotoCaption } from './photo-point';

const MINUTE = 60_000;
/**
 * Noon in local time, as albums part at local midnight: 719 minutes later it is 23:59, and 721
 * minutes later 00:01 of the next day.
 */
const noon = new Date(2024, 4, 5, 12).getTime();

type Photo = AlbumMessage & { key: string; sender?: string };

/**
 * `count` goes into the album and the other changes replace whole members, so a changed
 * `attachment` must bring its own album along.
 */
function photo(key: string, index: number, minutes = 0, changes: Partial<Photo> & { count?: number } = {}): Photo {
  const { count = 5, ...rest } = changes;
  return {
    key,
    time: noon + minutes * MINUTE,
    attachment: { kind: 'image', album: { id: 'a', index, count } },
    ...rest,
  };
}

const asked = photoPointPhotoCaption({ x: 0, y: 0 }, 'Where?');

// Each expected album names its head first and then all members, the head again among them. In the
// ten minutes' case 'c' is 6 minutes from 'b' but 12 from 'a', so it starts a run of its own,
// which stays too small.
test.each<[string, Photo[], string[][]]>([
  ['the newest photo heads the album, whatever the order', [photo('a', 1, 1), photo('b', 0)], [['a', 'b', 'a']]],
  ['at the same time it is the last one', [photo('a', 0), photo('b', 1)], [['b', 'a', 'b']]],
  ['ten minutes count from the first', [photo('a', 0), photo('b', 1, 6), photo('c', 2, 12)], [['b', 'a', 'b']]],
  ['midnight parts', [photo('a', 0, 719), photo('b', 1, 721)], []],
  [
    'a full album ends',
    [0, 1, 0, 1].map((index, at) => photo(`${at}`, index, 0, { count: 2 })),
    [
      ['1', '0', '1'],
      ['3', '2', '3'],
    ],
  ],
  ['two photos in one place are none', [photo('a', 1), photo('b', 1)], []],
  ['another sender parts', [photo('a', 0), photo('b', 1, 0, { sender: 'else' })], []],
  ['another reply parts', [photo('a', 0), photo('b', 1, 0, { replyTo: { id: 'x' } })], []],
  ['a deleted photo parts', [photo('a', 0), photo('b', 1, 0, { deleted: true }), photo('c', 2)], []],
  [
    'a question about a spot stands alone',
    [photo('a', 0), photo('b', 1, 0, { attachment: { ...photo('b', 1).attachment!, caption: asked } }), photo('c', 2)],
    [],
  ],
])('%s', (_, messages, albums) => {
  const grouping = imageAlbumGroups(
    messages,
    message => message.key,
    message => message.sender ?? 'me',
  );
  // Each album as its head and then its members by album index.
  expect([...grouping.byHead].map(([head, members]) => [head, ...members.map(member => member.key)])).toEqual(
    albums.map(([head, ...members]) => [head, ...members.sort((a, b) => indexOf(a) - indexOf(b))]),
  );
  for (const [head, ...members] of albums) {
    for (const key of members) {
      expect(grouping.headFor.get(key)).toBe(head);
      expect(grouping.hidden.has(key)).toBe(key !== head);
    }
  }
  function indexOf(key: string) {
    return messages.find(message => message.key === key)!.attachment!.album!.index;
  }
});

test('the grid holds every photo', () => {
  for (let images = 1; images <= 10; images++) {
    expect(imageAlbumRows(images).reduce((sum, row) => sum + row)).toBe(images);
  }
  for (const images of [0, 11, 1.5]) expect(() => imageAlbumRows(images)).toThrow('Неверный альбом фотографий.');
});

test('photos on their way keep their places, and are not waited for long', () => {
  // The one photo says that its album has 5. At age 0 a minute of waiting is left, and 5 places
  // are kept; at two minutes the wait is over, and only the photo itself counts.
  const places = (age: number) => imageAlbumPlaces([{ ...photo('a', 1), time: Date.now() - age }]);
  expect([places(0), places(2 * MINUTE)]).toEqual([5, 1]);
});

test('an album is as far as its last photo', () => {
  // The least advanced status wins, here 'pending'. The third photo has no `readAt`, so the album
  // has none; without that photo the later time, 9, stands for both.
  const album = [{ status: 'sent', readAt: 5 }, { status: 'pending', readAt: 9 }, { status: 'delivered' }];
  expect(albumMessageStatus(album)).toEqual({ status: 'pending' });
  expect(albumMessageStatus(album.slice(0, 2))).toEqual({ status: 'pending', readAt: 9 });
  expect(albumMessageStatus([])).toEqual({ status: 'delivered' });
});
