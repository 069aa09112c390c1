/*
 * Sends videos between two phones over one server and breaks the way at different points: kills,
 * lost, damaged or missing replies, and a deletion in the middle. Pausing the encoders holds a
 * video at its beginning, so a fault can be placed while it is still being made. `spoil` wraps the
 * global `fetch`, and its list tells whether the faults were met. The steps build on each other,
 * as each one expects the films of those before it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { newFile } from '@/chat/media/file.fixture';
import { connectPhones } from '@/chat/personal/phones.fixture';
import { startSecureServer } from './phones.fixture';
import { endVideoPhones, pauseEncoders, startVideoPhone, type VideoPhone } from './video-phone.fixture';

let server: Awaited<ReturnType<typeof startSecureServer>>;
beforeAll(async () => {
  server = await startSecureServer();
});
afterAll(async () => {
  endVideoPhones();
  await server.close();
});

/**
 * Compares the complete set of films, so one too many fails just like one that is missing.
 */
const shows = (phone: VideoPhone, other: VideoPhone, films: Awaited<ReturnType<VideoPhone['films']>>) =>
  vi.waitFor(async () => expect(await phone.films(other)).toEqual(films));

/** Spoils the next replies from these paths. Gives the paths that are still to be asked. */
function spoil(paths: readonly string[], fault: 'lost' | 'damaged' | 'late' = 'lost'): string[] {
  const honest = fetch;
  const left = [...paths];
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    // The request is really made before its reply is spoiled. The server has done its work by
    // then, and a repeated request meets that state.
    const reply = await honest(...request);
    const place = left.findIndex(path => String(request[0]).includes(path));
    if (place < 0) return reply;
    // Each entry spoils one reply and is then gone. The caller holds the same list: empty means
    // that every fault took place, and emptying it ends the faults early.
    left.splice(place, 1);
    if (fault === 'lost') throw new TypeError('fetch failed');
    if (fault === 'late') return new Promise<Response>(() => {});
    const bytes = new Uint8Array(await reply.arrayBuffer());
    // Overwrites the last ten bytes with zeros and keeps the length, status and headers, so the
    // damage shows in the content alone.
    return new Response(bytes.fill(0, -10), reply);
  });
  return left;
}

/** Of videos that are on their way. */
const recordsOf = ({ store }: VideoPhone) => [...store.entries.keys()].filter(key => key.includes(':media-v2-'));

test('videos in a secure chat can be played before their end has come, and arrive whole through everything', async () => {
  let anna = await startVideoPhone('Anna', server);
  let boris = await startVideoPhone('Boris', server);
  await connectPhones(anna, boris);

  // The receiver is killed, with a photo half there as well.
  const photo = await newFile('a.jpg', 300_000);
  const parts = spoil(['files/read'], 'late');
  await (await anna.dialog(boris)).conversation.sendAttachment(photo.meta, photo.bytes, {}, () => {});
  // Once the entry is used up, Boris waits for a reply that never comes. That is the moment at
  // which the photo is half there.
  await vi.waitFor(() => expect(parts).toEqual([]));
  let goOn = pauseEncoders(4);
  const sending = anna.film(boris, 'Lake');
  await shows(boris, anna, { Lake: 'beginning' });
  boris = await startVideoPhone('Boris', server, boris.kill());
  goOn();
  await sending;
  await shows(boris, anna, { Lake: 'whole' });
  const isHere = async () => expect((await boris.dialog(anna)).messages[0]!.mediaDownload).toBeUndefined();
  await vi.waitFor(isHere);

  // Five steps lose one reply each. The sending must repeat them without help, as `film` is
  // awaited without a catch.
  const replies = spoil(['v2/start', 'append', 'v2/segments', 'v2/finalize', 'v2/ack']);
  await boris.film(anna, 'Sea');
  await shows(anna, boris, { Lake: 'whole', Sea: 'whole' });
  await vi.waitFor(() => expect(replies).toEqual([]));

  // Killed while it was encoding, an app begins anew from the source.
  goOn = pauseEncoders(4);
  anna.film(boris, 'Hills').catch(() => {});
  await shows(boris, anna, { Lake: 'whole', Sea: 'whole', Hills: 'beginning' });
  anna = await startVideoPhone('Anna', server, anna.kill());
  const pieces = spoil(['v2/download'], 'damaged');
  goOn();
  const { conversation, messages } = await anna.dialog(boris);
  await conversation.retry(messages.at(-1)!.id);
  const films = { Lake: 'whole', Sea: 'whole', Hills: 'whole' } as const;
  await shows(boris, anna, films);
  // Proves that a damaged piece was really delivered, and so that the film became whole in spite
  // of it.
  expect(pieces).toEqual([]);

  // The way to go on is not kept: the encoder stays paused, and the deletion itself has to end the
  // sending with an AbortError.
  pauseEncoders(4);
  const cancelled = anna.film(boris, 'Cancelled').catch((error: Error) => error.name);
  await shows(boris, anna, { ...films, Cancelled: 'beginning' });
  const last = (await anna.dialog(boris)).messages.at(-1)!;
  await conversation.deleteMessages([last], 'all');
  expect(await cancelled).toBe('AbortError');
  await shows(boris, anna, films);

  // The server has all of it, but its sender learns that only after a restart, from the other one.
  goOn = pauseEncoders(4);
  // The expectation is set up before the failure, so the rejection has a handler when it comes.
  const unheard = expect(anna.film(boris, 'Fields')).rejects.toThrow();
  await shows(boris, anna, { ...films, Fields: 'beginning' });
  // 99 entries for each path, enough to swallow the repeated tries too. The requests still reach
  // the server.
  const silent = spoil(['v2/finalize', 'v2/start'].flatMap(path => Array(99).fill(path)));
  goOn();
  await unheard;
  silent.length = 0;
  anna = await startVideoPhone('Anna', server, anna.kill());
  for (const [phone, other] of [
    [anna, boris],
    [boris, anna],
  ] as const) {
    await shows(phone, other, { ...films, Fields: 'whole' });
    const statuses = async () => new Set((await phone.dialog(other)).messages.map(({ status }) => status));
    await vi.waitFor(async () => expect(await statuses()).toEqual(new Set(['delivered'])));
    await vi.waitFor(() => expect(recordsOf(phone)).toEqual([]));
  }
  for (const phone of [anna, boris]) phone.kill();
});
