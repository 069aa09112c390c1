/*
 * Runs inside a browser page and gives the stories benchmark its work: signing in, publishing
 * photos, timing their first pictures, and storing and searching chats. `signIn` must come first,
 * as it sets the `hub` that the other functions share. `publishPhotos` leaves statuses for
 * `timePictures` to fetch back from the server, and `storeChats` leaves histories for
 * `searchChats` to go through. Times are taken in the page itself and returned as plain numbers.
 */
import { idOf } from '@/basics/numbered-ids.fixture';
import { sharedTime } from '@/basics/shared-time';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { serverStoryEntries } from '@/chat/stories/feed';
import { publishServerStory } from '@/chat/stories/publish';
import { StoredCopies } from '@/chat/stories/stored-copies';
import { digestFile, hex } from '@/core/crypto/codecs';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { decryptStoryPart, encryptStoryPart, type SealedStoryPart } from '@/core/crypto/story-packets';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { storySessionBuffer } from '@/core/storage/cache/story-buffer';
import { reconcileStoryPartCache } from '@/core/storage/cache/story-parts';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { ChatMessage } from '@/model/messages/message-records';
import { ServerClient } from '@/net/api/client/server-client';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';

let hub: Messenger;

/** Signs somebody in whom the server knows by `token`. */
export async function signIn(person: Pick<Identity, 'publicKey' | 'secretKey'>, url: string, token: string) {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  // `person` comes last so that its two keys, the ones the server knows, replace the fresh ones.
  // The rest of the identity stays random.
  const identity: Identity = { ...makeIdentity(randomBytes), ...person };
  const sealed = (value: unknown) => encryptLocal(value, identity, randomBytes);
  await nativeProfile.commit(identity, 'anna', url, [
    [`roda.auth.v1:${identity.publicKey}:${url}`, sealed(token)],
    [`roda.server-access.v1:${identity.publicKey}`, sealed({ url })],
  ]);
  const { publicKey } = identity;
  // A hub with just these fields, forced into the type. Code that reaches for another part of
  // `Messenger` finds undefined, so a new dependency in the story code needs its field here.
  hub = {
    identity: await getIdentity(),
    publicKey,
    blocked: new Set(),
    dialogs: new Map(),
    calls: {},
  } as unknown as Messenger;
}

/** Publishes photos as statuses, of which this device then has nothing. */
export async function publishPhotos(count: number): Promise<void> {
  const canvas = new OffscreenCanvas(1280, 960);
  const context = canvas.getContext('2d')!;
  for (let photo = 0; photo < count; photo++) {
    const image = context.createImageData(canvas.width, canvas.height);
    // `^` cuts the random number to a whole one from 0 to 39, so opacity, for example, lies
    // between 255 and 255 ^ 39 = 216. This noise keeps the JPEG from shrinking to almost nothing.
    for (let at = 0; at < image.data.length; at++)
      image.data[at] = (at % 4 === 3 ? 255 : at >> 12) ^ (Math.random() * 40);
    context.putImageData(image, 0, 0);
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
    const bytes = new Uint8Array(await blob.arrayBuffer());
    const createdAt = sharedTime();
    const preview = 'data:image/jpeg;base64,AAAA';
    await publishServerStory(hub, {
      story: { id: hex(randomBytes(16)), createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS, preview },
      meta: {
        name: 'a.jpg',
        mime: 'image/jpeg',
        kind: 'image',
        bytes: bytes.length,
        parts: partCount(bytes.length),
        digest: await digestFile(bytes),
      },
      bytes,
    });
  }
  // With nothing named to keep, the parts left from publishing go, and the pictures have to come
  // from the server again.
  await reconcileStoryPartCache(hub.publicKey!, new Map(), new Set());
}

/** The milliseconds to the first picture of each status: in a bare loop, and in the app. */
export async function timePictures(url: string, token: string): Promise<[bare: number, app: number][]> {
  const client = new ServerClient(url, token, 'vps-relay');
  client.bindOutboundOwner(hub.publicKey!);
  // Both rivals end with this same step. `decode` waits until the picture can be drawn, and the
  // address is released only after that.
  const draw = async (file: string) => {
    const { url: address, release } = await files.open(file);
    const image = new Image();
    image.src = address;
    await image.decode();
    release();
  };
  const time = async (work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  const key = hex(randomBytes(32));
  const times: [number, number][] = [];
  for (const [round, entry] of serverStoryEntries(hub).entries()) {
    const { peer: owner, id, attachment } = entry;
    // The content is needed to seal boxes of equal length for the bare loop. Reading it may leave
    // parts on the device, so the next line clears them before either rival is timed.
    const picture = await entry.read();
    await reconcileStoryPartCache(hub.publicKey!, new Map(), new Set());
    const bare = async () => {
      const content = new Uint8Array(attachment.bytes);
      for (let part = 0; part < attachment.parts; part++) {
        const query = new URLSearchParams({ owner, id, part: `${part}` });
        const box = (await client.storyRequest(`/api/stories/files/part?${query}`)) as SealedStoryPart;
        await files.write(`${files.cache}bare-${round}-${part}.json`, JSON.stringify(box));
        // The key is the app's secret: a part of the same length costs the same to open.
        const start = part * FILE_PART_BYTES;
        // The last part may be shorter: were a part 100 bytes, a file of 250 would give 100, 100
        // and 50.
        const length = Math.min(FILE_PART_BYTES, attachment.bytes - start);
        content.set(decryptStoryPart(boxes[part], key, length), start);
      }
      await files.write(`${files.cache}bare-${round}.jpg`, content);
      await draw(`${files.cache}bare-${round}.jpg`);
    };
    // Sealed outside the measured time. `bare` names `boxes` above this line, which works because
    // it is called only afterwards.
    const boxes = Array.from({ length: attachment.parts }, (_, part) =>
      encryptStoryPart(picture.subarray(part * FILE_PART_BYTES, (part + 1) * FILE_PART_BYTES), key, randomBytes),
    );
    const inApp = async () => draw(await storySessionBuffer(hub).get(entry));
    // The rivals swap places each round, so that neither gains from always going second. In round
    // 0 the app goes first; the pair is turned round below, so the bare time stands first in every
    // result.
    const first = await time(round % 2 ? bare : inApp);
    const second = await time(round % 2 ? inApp : bare);
    times.push(round % 2 ? [first, second] : [second, first]);
  }
  return times;
}

/** Fills the device with chats; each tenth has a status among its messages that has ended. */
export async function storeChats(count: number, length: number): Promise<void> {
  const owner = hub.publicKey!;
  const ended = Date.now() - 1;
  for (let chat = 0; chat < count; chat++) {
    const key = `roda.history.v1:${owner}:${makeIdentity(randomBytes).publicKey}:vps-relay`;
    const messages = Array.from({ length }, (_, index): ChatMessage => {
      const id = idOf(index + 1);
      const text = `Сообщение ${index}: увидимся завтра у входа?`;
      const message: ChatMessage = { id, from: 'me', text, status: 'sent', time: 1_760_000_000_000 + index };
      // Chats 0, 10, 20 and so on get one status, at message 500. `length` must therefore be above
      // 500, or no chat has any; 200 chats of 1000 messages hold 20.
      if (chat % 10 || index !== 500) return message;
      const attachment = {
        name: 'a',
        mime: 'image/png',
        bytes: 1,
        parts: 1,
        digest: 'd'.repeat(64),
        kind: 'image',
      } as const;
      // The status ended a millisecond before the filling began, so a search finds it expired
      // right away.
      return {
        ...message,
        attachment,
        statusStory: { id, createdAt: ended - STATUS_STORY_DURATION_MS, expiresAt: ended },
      };
    });
    await socialLetterStorage.change(key, () => writeLocalHistory(key, messages, hub.identity!, randomBytes));
  }
}

/** How long a search for such statuses takes, and how long it holds the page at the longest. */
export async function searchChats(): Promise<{ total: number; longest: number }> {
  let last = performance.now();
  let longest = 0;
  const { port1, port2 } = new MessageChannel();
  const note = () => {
    const now = performance.now();
    // The time between two messages is how long something else kept the page busy, so the greatest
    // gap is the longest hold.
    longest = Math.max(longest, now - last);
    last = now;
  };
  // Every message sends the next, so one is always on its way. Nested timeouts would not do, as
  // browsers stretch them to at least 4 ms.
  port1.onmessage = () => {
    note();
    port2.postMessage(0);
  };
  port2.postMessage(0);
  const start = performance.now();
  await new StoredCopies(hub, hub.identity!).purge();
  // Counts the last stretch too, which may have ended without a message in between.
  note();
  // Ends the chain of messages, which would otherwise run on for as long as the page is open.
  port1.close();
  return { total: performance.now() - start, longest };
}
