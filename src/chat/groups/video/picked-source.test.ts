/*
 * Puts a fake streaming module in place of the native one and reads a picked film through the
 * source built on it. The start helper opens the source and returns it with a reader, the abort
 * controller and the spy that counts closings. The tests cover a full reading, fragments or errors
 * that must fail with a message for people, and an abort.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cached } from '@/chat/media/prepare/photo.fixture';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { provideNativeModule } from '@/native/find-module.memory';
import type { StreamingVideoModule } from '@/native/streaming-video';
import { ORIGINAL_MEDIA_QUALITY_SETTINGS } from '@/net/api/records/media-quality';
import { openGroupVideoSource } from './picked-source';

vi.mock('@/chat/media/quality/quality-settings', () => ({
  fetchMediaQualitySettings: async () => ORIGINAL_MEDIA_QUALITY_SETTINGS,
}));
afterEach(() => provideNativeModule('ZidaZiver', null));

const film = { kind: 'video', name: 'lake.mov', uri: 'content://film', size: 9 } as PickedFile;

/** A device that makes these fragments of the film, three at most, and then what `next` says. */
async function start(fragments: readonly unknown[], next: () => unknown = () => new Uint8Array()) {
  const control = new AbortController();
  const abortSource = vi.fn(async () => {});
  // The answers are typed unknown so that a test can hand out values that the real module's types
  // forbid.
  const module: { [name in keyof StreamingVideoModule]?: unknown } = {
    mediaV2CreateProducer: async (_: string, { profile }: { profile: string }) => {
      return { producerRef: 'film', sourceBytes: 9, profile, reservedBytes: 50, maxSegments: 3, name: 'lake.mp4' };
    },
    mediaV2Begin: async () => {},
    mediaV2AbortSource: abortSource,
    // Past the list the answer comes from next, by default an empty array, which the source takes
    // for the end.
    groupVideoFragment: async (_: string, index: number) => fragments[index] ?? next(),
    groupVideoResult: async () => ({ actualBytes: 6, actualSegments: 3, digest: 'd' }),
  };
  provideNativeModule('ZidaZiver', module);
  const source = await openGroupVideoSource(film, true, control.signal);
  const read = async () => {
    const steps = source.fragments();
    // Stepped by hand because for await would drop the value that the generator returns, here the
    // byte count and the digest.
    const got: Uint8Array[] = [];
    for (;;) {
      const { done, value } = await steps.next();
      if (done) return { got, ...value };
      got.push(value);
    }
  };
  return { source, read, control, abortSource };
}

const three = [1, 2, 3].map(size => new Uint8Array(size));

test('a film is read to its end, also when no picture can be made of it', async () => {
  const { source, read } = await start(three);
  expect(await read()).toEqual({ got: three, bytes: 6, digest: 'd' });
  expect([source.maximum, source.name, source.delivery, cached()]).toEqual([50, 'lake.mp4', { v: 1 }, []]);
});

const DAMAGED = 'Повреждённый фрагмент файла.';

// With three segments allowed, the fourth fragment has index 3 and may only be empty. The second
// case must exceed MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES to be refused.
test.each<[what: string, failure: string, fragments: unknown[], next?: () => unknown]>([
  ['has more fragments than it may', DAMAGED, [...three, new Uint8Array(1)]],
  ['has a fragment that is too long', DAMAGED, [new Uint8Array(1_048_561)]],
  [
    'can not be encoded',
    'Не удалось сжать файл. Файл не отправлен.',
    [three[0]],
    () => Promise.reject(new Error('RIVU_APP_MEDIA_V2_TERMINAL_V1:next:encode')),
  ],
])('a film that %s fails with words for people', async (_, failure, fragments, next) => {
  const { read } = await start(fragments, next);
  await expect(read()).rejects.toThrow(failure);
});

test('a film that is given up is closed once', async () => {
  const { source, read, control, abortSource } = await start([], () =>
    Promise.reject(new Error('The video was dropped')),
  );
  // The abort closes the source through its listener, and the close below gets the same promise.
  // The first fragment failed with other words, but the signal is looked at when that failure is
  // read, so the reader hears of a cancellation.
  control.abort();
  await source.close();
  await expect(read()).rejects.toThrow('Подготовка файла отменена. Файл не отправлен.');
  expect(abortSource).toHaveBeenCalledOnce();
});
