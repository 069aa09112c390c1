import { expect, test, vi } from 'vitest';
import { readMediaReceiveProgress } from '@/core/storage/media/receive-progress';
import { newGroupFile, serveFiles } from '../files/files.fixture';
import { groupOf, newGroupChat, newPerson } from '../groups.fixture';
import { PART } from './encoder.fixture';
import { groupPreviewKey, readGroupPreview, watchGroupPreview } from './video-preview';

/** A film of four parts that has its tables first. */
function newFilm(): Uint8Array<ArrayBuffer> {
  const film = new Uint8Array(4 * PART).fill(7);
  const view = new DataView(film.buffer);
  let at = 0;
  for (const [type, size] of [
    ['ftyp', 16],
    ['moov', 24],
    ['mdat', film.length - 40],
  ] as const) {
    view.setUint32(at, size);
    film.set(Buffer.from(type), at + 4);
    at += size;
  }
  return film;
}

test('a video plays while its sender is still uploading it, and ends as a whole file', async () => {
  const boris = newPerson('Boris');
  const anna = newPerson('Anna');
  const { chat, hub, server } = await newGroupChat(anna, groupOf([anna, boris]));
  const film = newFilm();
  const video = { mime: 'video/mp4', kind: 'video' } as const;
  const file = await newGroupFile(chat, 1, boris, 2, film.length, video, film);
  const served = serveFiles(server, [file]);
  await chat.commit([file.message]);
  const key = groupPreviewKey(file.message);
  const changed = vi.fn();
  const stop = watchGroupPreview(chat, key, changed);
  const { wireId } = file.message.remote!;
  const attempt = async (uploaded?: readonly number[]) => {
    served.uploaded[wireId] = uploaded;
    await chat.incomingFiles.finishPendingMedia(chat.messages[0]!);
  };

  // The connection is slow: what has come is kept as long as more comes.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  served.before = async () => void vi.advanceTimersByTime(40_000);
  await attempt([2, 0]);
  served.before = async () => {};
  vi.useRealTimers();
  expect([readGroupPreview(chat, key), readMediaReceiveProgress(chat, file.message)!.percent]).toEqual([undefined, 50]);
  await attempt([0, 1, 2]);
  const shown: (number | undefined)[] = [];
  readGroupPreview(chat, key)!.watch(bytes => shown.push(bytes?.length));
  await attempt();
  expect([shown, changed.mock.calls.length]).toEqual([[3 * PART, film.length, film.length], 2]);
  expect([served.reads.flat().toSorted(), readGroupPreview(chat, key)]).toEqual([[0, 1, 2, 3], undefined]);
  expect(Buffer.compare((await chat.attachmentData(chat.messages[0]!)).bytes, film)).toBe(0);

  // Another one, which is broken off.
  const next = await newGroupFile(chat, 2, boris, 2, film.length, video, film);
  serveFiles(server, [next]).uploaded[next.message.remote!.wireId] = [0, 1];
  await chat.commit([next.message]);
  await chat.incomingFiles.finishPendingMedia(next.message);
  readGroupPreview(chat, groupPreviewKey(next.message))!.watch(bytes => shown.push(bytes?.length));
  hub.pausePendingMedia();
  expect(shown.slice(3)).toEqual([2 * PART, undefined]);
  stop();
});
