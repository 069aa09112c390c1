import { expect, test } from 'vitest';
import { files } from '@/platform/files.memory';
import { openSegmentStore } from './segment-store';

const FOLDER = `${files.documents}video/`;

test('a segment that the disk has damaged is never used, and can be stored anew', async () => {
  const first = await (await openSegmentStore(FOLDER)).add(0, new Uint8Array([1, 2, 3]));
  const store = await openSegmentStore(FOLDER);
  await files.write(first.uri, new Uint8Array([1, 2, 0]));
  await expect(store.read(0)).rejects.toThrow('damaged');
  expect(store.contiguous()).toBe(0);
  await store.add(0, new Uint8Array([1, 2, 3]));
  expect(await store.read(0)).toEqual(new Uint8Array([1, 2, 3]));
});

test('a segment that was only half stored when the app was killed can be stored anew', async () => {
  const older = await openSegmentStore(FOLDER);
  const { uri } = await older.add(0, new Uint8Array([1, 2, 3]));
  await files.write(uri, new Uint8Array([1, 2]));
  // This run is killed, too, and has stored only the next one by then.
  await (await openSegmentStore(FOLDER)).add(1, new Uint8Array([4]));
  const store = await openSegmentStore(FOLDER);
  expect(store.contiguous()).toBe(0);
  await store.add(0, new Uint8Array([1, 2, 3]));
  expect(await store.measure()).toMatchObject({ actualBytes: 4, actualSegments: 2 });
});

test('a damaged segment is found, whenever it was stored', async () => {
  const folder = `${files.documents}put back/`;
  const store = await openSegmentStore(folder);
  files.clock = () => 2000;
  await store.add(0, new Uint8Array([1, 2, 3]));
  files.clock = () => 1000;
  const { uri } = await store.add(1, new Uint8Array([4, 5]));
  await files.write(uri, new Uint8Array([0, 4, 5]));
  files.clock = () => 3000;
  await store.add(2, new Uint8Array([6]));
  files.clock = Date.now;
  expect((await openSegmentStore(folder)).contiguous()).toBe(1);
});

test('nothing is left of a video that is removed while a segment is being stored', async () => {
  const store = await openSegmentStore(FOLDER);
  const adding = store.add(1, new Uint8Array([4]));
  await store.remove();
  await expect(adding).rejects.toThrow('removed');
  expect(await files.list(FOLDER)).toEqual([]);
});
