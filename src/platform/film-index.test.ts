import { BufferTarget, EncodedPacket, EncodedVideoPacketSource, Mp4OutputFormat, Output } from 'mediabunny';
import { expect, test } from 'vitest';
import { missingFilmIndex } from './film-index';

const CONFIG = new Uint8Array([
  1, 0x42, 0, 0x1e, 0xff, 0xe1, 0, 4, 0x67, 0x42, 0, 0x1e, 1, 0, 4, 0x68, 0xce, 0x3c, 0x80,
]);
const PICTURE = new Uint8Array([0, 0, 0, 2, 0x65, 0x88]);

/** Five pictures of half a second, of which every other one is whole. */
async function filmOf(fastStart: 'fragmented' | false): Promise<Uint8Array> {
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat({ fastStart, minimumFragmentDuration: 0.9 }), target });
  const pictures = new EncodedVideoPacketSource('avc');
  output.addVideoTrack(pictures);
  await output.start();
  const decoderConfig = { codec: 'avc1.42001e', codedWidth: 64, codedHeight: 36, description: CONFIG };
  for (let number = 0; number < 5; number++) {
    const packet = new EncodedPacket(PICTURE, number % 2 ? 'delta' : 'key', number / 2, 0.5);
    await pictures.add(packet, { decoderConfig });
  }
  await output.finalize();
  return new Uint8Array(target.buffer!);
}

const indexOf = (film: Uint8Array) =>
  missingFilmIndex(film.length, async (start, length) => film.subarray(start, start + length));

test('a film in fragments gets the index that it lacks', async () => {
  const film = await filmOf('fragmented');
  const { at, index } = (await indexOf(film))!;
  const view = new DataView(index.buffer);
  const seconds: number[] = [];
  let place = at + view.getUint32(24);
  for (let reference = 32; reference < index.length; reference += 12) {
    expect(new TextDecoder().decode(film.subarray(place + 4, place + 8))).toBe('moof');
    place += view.getUint32(reference);
    seconds.push(view.getUint32(reference + 4) / view.getUint32(16));
  }
  expect(new TextDecoder().decode(film.subarray(place + 4, place + 8))).toBe('mfra');
  expect(seconds).toEqual([1, 1, 0.5]);

  const indexed = new Uint8Array([...film.subarray(0, at), ...index, ...film.subarray(at)]);
  expect(await indexOf(indexed)).toBeUndefined();
  expect(await indexOf(await filmOf(false))).toBeUndefined();
});

test('a film that was made to hold the phone up is soon done with', async () => {
  const film = Buffer.from(await filmOf('fragmented'));
  const endless = Buffer.from(film);
  const pictures = endless.indexOf('trun') + 4;
  // Pictures without a length of their own take no room.
  endless.writeUInt32BE(0, pictures);
  endless.writeUInt32BE(0xffffffff, pictures + 4);
  await indexOf(endless);

  const empty = Buffer.from('\0\0\0\x08free');
  let reads = 0;
  const crumbs = Buffer.concat([film, Buffer.alloc(2 ** 23, empty)]);
  const index = missingFilmIndex(crumbs.length, async (start, length) => {
    reads++;
    return crumbs.subarray(start, start + length);
  });
  expect(await index).toBeUndefined();
  expect(reads).toBeLessThan(100_000);
});
