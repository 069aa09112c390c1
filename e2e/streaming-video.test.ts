import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

type Streaming = {
  makeClip: typeof import('./sample-clip').makeClip;
  makeScrolledClip: typeof import('./sample-clip').makeScrolledClip;
  openVideo: typeof import('@/native/open-video').openVideo;
  video: import('@/native/streaming-video').StreamingVideoModule;
  dropAbandonedVideos: typeof import('@/native/stand-ins/streaming-video/abandoned').dropAbandonedVideos;
  files: typeof import('@/platform/files').files;
};
declare const streaming: Streaming;

const ID = '1f'.repeat(16);
const KEY = '2e'.repeat(32);
const OPTIONS = {
  name: 'clip.mp4',
  profile: '1080p',
  maxEdge: 1920,
  maxShortEdge: 1080,
  videoBitrate: 3_500_000,
  audioBitrate: 128_000,
} as const;

async function openStreaming(page: Page): Promise<void> {
  await loadModules(
    page,
    'streaming',
    `import { streamingVideoModule } from '@/native/streaming-video';
    export { openVideo } from '@/native/open-video';
    export { makeClip, makeScrolledClip } from './e2e/sample-clip';
    export { dropAbandonedVideos } from '@/native/stand-ins/streaming-video/abandoned';
    export { files } from '@/platform/files';
    export const video = streamingVideoModule();`,
  );
}

/** Stands between the phones: takes batches of one segment, and gives each out as soon as it is there. */
function createRelay() {
  const held: Buffer[] = [];
  const relay = {
    held,
    isComplete: false,
    beforeTaking: async (_index: number) => {},
    async connect(page: Page) {
      await page.route('**/relay/segments*', async route => {
        const body = route.request().postDataBuffer();
        if (body) {
          const index = body.readUInt32BE(24);
          await relay.beforeTaking(index);
          held[index] = body;
          return route.fulfill({ json: { ok: true } });
        }
        const { searchParams } = new URL(route.request().url());
        if (searchParams.has('from')) return route.fulfill({ body: Buffer.concat(held) });
        const index = Number(searchParams.get('index'));
        while (!held[index] && !relay.isComplete) await new Promise(resolve => setTimeout(resolve, 10));
        return route.fulfill(held[index] ? { body: held[index] } : { status: 204 });
      });
    },
  };
  return relay;
}

/** Sends all segments, one after the other. */
const sendAll = (page: Page, producerRef: string, id = ID) =>
  page.evaluate(
    async ([id, ref, key]) => {
      const { video } = streaming;
      await video.mediaV2StartProducer(ref, id, await video.mediaV2InstallSenderKey(id, key));
      for (;;) {
        const step = await video.mediaV2NextProducer(ref);
        if (step.done) return step.value;
        await video.mediaV2UploadBatch(`${step.index}`, location.origin, '/relay/segments', {}, id, [step]);
        await video.mediaV2AcknowledgeProducer(ref, step.index, step.sealedRef);
      }
    },
    [id, producerRef, KEY] as const,
  );

browserTest('a video plays on the other side while it is still being sent', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  const boris = await open('Boris', BARE_PAGE);
  const relay = createRelay();
  for (const page of [anna, boris]) {
    await openStreaming(page);
    await relay.connect(page);
  }
  const plan = await anna.evaluate(async options => {
    const clip = await streaming.makeClip(9, 640, 360);
    return await streaming.video.mediaV2CreateProducer(clip.url, options);
  }, OPTIONS);
  expect(plan).toMatchObject({ width: 640, height: 360, videoCodec: 'avc1' });

  // The rest waits until the beginning is seen.
  let seen = () => {};
  const playing = new Promise<void>(resolve => {
    seen = resolve;
  });
  relay.beforeTaking = async index => {
    if (index > 2) await playing;
  };
  await boris.exposeFunction('seen', () => seen());
  const sending = sendAll(anna, plan.producerRef);

  const watching = boris.evaluate(
    async ([id, key, plan]) => {
      const { video, openVideo } = streaming;
      const handle = await video.mediaV2InstallReceiverKey(id, key, plan);
      const player = document.createElement('video');
      player.muted = true;
      player.defaultPlaybackRate = 4;
      document.body.append(player);
      const ended = new Promise(resolve => player.addEventListener('ended', resolve, { once: true }));
      player.addEventListener('playing', () => (globalThis as unknown as { seen(): void }).seen(), { once: true });
      Object.assign(globalThis, { player, ended, handle });
      for (let index = 0; ; ) {
        const batch = await video
          .mediaV2ReadBatch(`${index}`, location.origin, `/relay/segments?index=${index}`, {}, id, [index])
          .catch(() => null);
        if (!batch) return;
        await video.mediaV2AcceptReceiver(handle, batch, [index]);
        await video.mediaV2DiscardReadBatch(batch.ref);
        index++;
        if (index === 2) {
          const address = await video.mediaV2PlayableReceiver(handle, index);
          Object.assign(globalThis, { address });
          player.src = (await openVideo(address!)).url;
          void player.play();
        }
      }
    },
    [ID, KEY, plan] as const,
  );
  const result = await sending;
  relay.isComplete = true;
  await watching;
  const received = await boris.evaluate(
    async ([result]) => {
      const { player, ended, handle, address } = globalThis as unknown as {
        player: HTMLVideoElement;
        ended: Promise<void>;
        handle: string;
        address: string;
      };
      const finished = await streaming.video.mediaV2FinalizeReceiver(handle, result);
      await streaming.video.mediaV2Release(handle, false);
      // Another player was told the address before, and begins only now.
      const late = await fetch((await streaming.openVideo(address)).url);
      const lateBytes = (await late.blob()).size;
      await ended;
      const played = [player.played.length, player.played.start(0), player.played.end(0)];
      return { finished, lateBytes, played, error: player.error?.message };
    },
    [result] as const,
  );
  expect(received).toEqual({
    finished: { localUri: expect.any(String), actualBytes: result.actualBytes, digest: result.digest },
    lateBytes: result.actualBytes,
    played: [1, 0, expect.closeTo(9, 0)],
    error: undefined,
  });

  // Both have the same file, also in a later run.
  for (const [page, direction] of [
    [anna, 'send'],
    [boris, 'receive'],
  ] as const) {
    await page.reload();
    await openStreaming(page);
    const file = await page.evaluate(
      async ([id, direction, { digest, actualBytes }]) => {
        const copy = await streaming.video.mediaV2Resource(id, direction, digest, actualBytes);
        const { url } = await streaming.openVideo(copy.uri);
        const content = await (await fetch(url)).arrayBuffer();
        const player = document.createElement('video');
        player.src = url;
        await new Promise(resolve => player.addEventListener('loadeddata', resolve, { once: true }));
        const digestBytes = new Uint8Array(await crypto.subtle.digest('SHA-256', content));
        const hex = [...digestBytes].map(byte => byte.toString(16).padStart(2, '0')).join('');
        return { digest: hex, duration: player.duration };
      },
      [ID, direction, result] as const,
    );
    expect(file).toEqual({ digest: result.digest, duration: expect.closeTo(9, 0) });
    const removed = page.evaluate(
      async ([id, direction, { digest, actualBytes }]) => {
        await streaming.video.mediaV2RemoveTransfer(id, direction);
        return streaming.video.mediaV2Resource(id, direction, digest, actualBytes);
      },
      [ID, direction, result] as const,
    );
    await expect(removed).rejects.toThrow('There is no finished copy');
  }
});

browserTest('a video that was interrupted goes on with the same segments, or begins anew', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  const relay = createRelay();
  await relay.connect(anna);
  await openStreaming(anna);
  const create = () =>
    anna.evaluate(async options => {
      const clip = await streaming.makeClip(3, 640, 360);
      return await streaming.video.mediaV2CreateProducer(clip.url, options);
    }, OPTIONS);
  const resume = (id: string) => anna.evaluate(id => streaming.video.mediaV2ResumeProducer(id), id);

  const { producerRef, ...plan } = await create();
  const result = await sendAll(anna, producerRef);
  const sent = relay.held.splice(0);
  await anna.evaluate(ref => streaming.video.mediaV2Pause(ref), producerRef);
  expect(await sendAll(anna, producerRef)).toEqual(result);
  expect(relay.held.splice(0)).toEqual(sent);

  await anna.reload();
  await openStreaming(anna);
  expect(await resume(ID)).toEqual({ producerRef, mode: 'resume', ...plan });
  expect(await sendAll(anna, producerRef)).toEqual(result);
  expect(relay.held.splice(0)).toEqual(sent);
  await anna.evaluate(ref => streaming.video.mediaV2ReleaseProducer(ref), producerRef);
  await expect(resume(ID)).rejects.toThrow('Исходное видео больше не хранится');

  // Without a network the page goes before the transfer starts, when the copy of the source is there.
  const other = 'aa'.repeat(16);
  const begun = await create();
  await anna.evaluate(
    async ([id, ref, key]) => {
      const { video } = streaming;
      await video.mediaV2Begin(ref);
      await video.mediaV2Pause(ref);
      await video.mediaV2InstallSenderKey(id, key);
      const sources = await (await navigator.storage.getDirectory()).getDirectoryHandle('video-sources');
      const isKept = async () => (await (await sources.getFileHandle(ref)).getFile()).size > 0;
      while (!(await isKept().catch(() => false))) await new Promise(next => setTimeout(next, 20));
    },
    [other, begun.producerRef, KEY] as const,
  );
  // Whoever asked for it may fail before the new transfer starts, or go as well.
  for (const _ of [1, 2]) {
    await anna.reload();
    await openStreaming(anna);
    for (const _ of [1, 2]) expect(await resume(other)).toEqual({ ...begun, mode: 'restart' });
  }
  expect((await sendAll(anna, begun.producerRef, 'bb'.repeat(16))).actualSegments).toBe(sent.length);

  const startAfter = async (days: number) => {
    await anna.reload();
    await openStreaming(anna);
    await anna.evaluate(then => streaming.dropAbandonedVideos(then), Date.now() + days * 24 * 60 * 60 * 1000);
  };
  await startAfter(60);
  await resume('bb'.repeat(16));
  await startAfter(400);
  await expect(resume('bb'.repeat(16))).rejects.toThrow('Исходное видео больше не хранится');
});

browserTest('a film of which the app deletes its copy is encoded to its end, and goes then', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await openStreaming(anna);
  const seen = await anna.evaluate(async options => {
    const { files, video, makeClip } = streaming;
    const copy = `${files.cache}film.mp4`;
    await files.copy((await makeClip(1, 64, 36)).url, copy);
    const { producerRef } = await video.mediaV2CreateProducer(copy, options);
    await files.remove(copy);
    const whileEncoded = await files.info(copy);
    await video.mediaV2ReleaseProducer(producerRef);
    while (await files.info(copy)) await new Promise(next => setTimeout(next, 20));
    return whileEncoded?.name;
  }, OPTIONS);
  expect(seen).toBe('film.mp4');
});

browserTest('segments that somebody changed on the way are refused', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  const relay = createRelay();
  await relay.connect(anna);
  await openStreaming(anna);
  const plan = await anna.evaluate(async options => {
    const clip = await streaming.makeClip(3, 640, 360);
    return await streaming.video.mediaV2CreateProducer(clip.url, options);
  }, OPTIONS);
  await sendAll(anna, plan.producerRef);
  const sent = [...relay.held];
  const good = sent[1]!;
  const changed = (change: (batch: Buffer) => void) => {
    const batch = Buffer.from(good);
    change(batch);
    return batch;
  };
  const read = (index: number) =>
    anna.evaluate(
      async ([id, key, plan, index]) => {
        const { video } = streaming;
        const handle = await video.mediaV2InstallReceiverKey(id, key, plan);
        const path = `/relay/segments?index=${index}`;
        const answer = await video
          .mediaV2ReadBatch('read', location.origin, path, {}, id, [index])
          .then(batch => video.mediaV2AcceptReceiver(handle, batch, [index]))
          .catch((error: Error) => error.message);
        return { answer, stored: (await video.mediaV2ReceiverSnapshot(handle)).length };
      },
      [ID, KEY, plan, index] as const,
    );
  for (const [index, batch, answer] of [
    [1, changed(bytes => bytes.writeUInt8(bytes.at(-1)! ^ 1, bytes.length - 1)), 'Video segment authentication failed'],
    [2, changed(bytes => bytes.writeUInt32BE(2, 24)), 'Invalid video segment'],
    [1, changed(bytes => bytes.writeUInt32BE(1_048_577, 52)), 'Invalid video segment batch'],
    [1, changed(bytes => bytes.writeUInt8(0, 8)), 'Invalid video segment batch'],
  ] as const) {
    relay.held[index] = batch;
    expect(await read(index)).toEqual({ answer, stored: 0 });
  }
  relay.held.splice(0, sent.length, ...sent);
  expect(await read(1)).toEqual({ answer: [expect.objectContaining({ index: 1, kind: 'media' })], stored: 1 });

  // Once all is there, it comes as one stream.
  const streamed = await anna.evaluate(
    async ([id, key, plan, count]) => {
      const { video } = streaming;
      const events: string[] = [];
      let freed = 0;
      const listening = video.addListener('onMediaV2DownloadActivity', ({ requestId }) => events.push(requestId));
      const handle = await video.mediaV2InstallReceiverKey(id, key, plan);
      await video.mediaV2OpenDownload('stream', location.origin, '/relay/segments?from=0', {}, id, 0, count);
      for (;;) {
        const batch = await video.mediaV2NextDownload('stream');
        if (!batch) break;
        await video.mediaV2AcceptReceiver(handle, batch, batch.indices);
        // Nobody discards a batch that was accepted: kept, all of them would fill the memory.
        await video.mediaV2AcceptReceiver(handle, batch, batch.indices).catch(() => freed++);
      }
      await video.mediaV2CloseDownload('stream');
      listening.remove();
      return { stored: (await video.mediaV2ReceiverSnapshot(handle)).length, freed, heard: events.includes('stream') };
    },
    [ID, KEY, plan, sent.length] as const,
  );
  expect(streamed).toEqual({ stored: sent.length, freed: sent.length, heard: true });
});

browserTest(
  'noise gets through, and a source that goes ends the sending',
  async ({ open }) => {
    const anna = await open('Anna', BARE_PAGE);
    await createRelay().connect(anna);
    await openStreaming(anna);
    const create = (seconds: number, isGone = false) =>
      anna.evaluate(
        async ([seconds, isGone, options]) => {
          const { makeClip, video } = streaming;
          const { url } = await makeClip(seconds, 1280, 720, true);
          const { producerRef } = await video.mediaV2CreateProducer(url, options);
          if (isGone) URL.revokeObjectURL(url);
          return producerRef;
        },
        [seconds, isGone, { ...OPTIONS, videoBitrate: 500_000 }] as const,
      );
    const { actualBytes, actualSegments } = await sendAll(anna, await create(3));
    expect(actualSegments).toBeGreaterThan(2);
    // At its full size it would take ten times as much.
    expect(actualBytes).toBeLessThan(1_000_000);
    // Long enough that not all of it was read before.
    await expect(sendAll(anna, await create(20, true))).rejects.toThrow('RIVU_APP_MEDIA_V2_TERMINAL_V1:next:encode');
  },
  { expected: /Failed to fetch/ },
);

browserTest('a recorded screen whose encoder begins anew with each scroll stays sharp', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await openStreaming(anna);
  const plan = await anna.evaluate(async options => {
    const { url } = await streaming.makeScrolledClip(16, 1280, 720);
    return await streaming.video.mediaV2CreateProducer(url, options);
  }, OPTIONS);
  expect(plan).toMatchObject({ width: 1280, height: 720 });
});

browserTest('the built app finds its encoder', async ({ open }) => {
  const anna = await open('Anna', { path: '/?gallery=streaming-video&plain' });
  await anna.waitForSelector('input[type=file]');
  await loadModules(anna, 'streaming', `export { makeClip } from './e2e/sample-clip';`);
  await anna.evaluate(async () => {
    const clip = await (await fetch((await streaming.makeClip(3, 640, 360)).url)).blob();
    const picked = new DataTransfer();
    picked.items.add(new File([clip], 'clip.mp4'));
    const input = document.querySelector<HTMLInputElement>('input[type=file]')!;
    input.files = picked.files;
    input.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await anna.waitForFunction(() => (document.querySelector('video')?.duration ?? 0) >= 3);
});
