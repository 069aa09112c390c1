/*
 * Starts a test phone that streams videos without a real encoder. `startVideoPhone` mocks the
 * streaming modules, starts the phone on top of them, writes a source file and adds two methods:
 * one that sends it and one that compares what the chat can read with the constant film. The
 * stubbed encoder cuts that film into segments and can be halted from a test by `pauseEncoders`.
 * The pause and the kept sources are module state that all phones here share; `endVideoPhones`
 * removes the mocks and globals, not that state.
 */
import { vi } from 'vitest';
import { startPhone } from '@/chat/personal/phones.fixture';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import type { ProducerOptions, StreamedVideoPlan } from '@/native/streaming-video';
import type { startSecureServer } from './phones.fixture';

const ENCODER = '@/native/stand-ins/streaming-video/encoder-thread';
const SOURCES = '@/native/stand-ins/streaming-video/kept-source';
const SEALING = '@/native/stand-ins/streaming-video/segment-thread';
const MODULE = '@/native/streaming-video';

/**
 * 12 segments of 30,000 bytes make a film of 360,000 bytes, which stays within the 20 segments and
 * 1,000,000 reserved bytes of `plan`.
 */
const SEGMENTS = 12;
const SEGMENT_BYTES = 30_000;
const SOURCE = new Uint8Array(1000);
const plan: Omit<StreamedVideoPlan, 'profile'> = {
  sourceBytes: SOURCE.length,
  reservedBytes: 1_000_000,
  maxSegments: 20,
  name: 'lake.mp4',
  mime: 'video/mp4',
  durationMs: 20_000,
  width: 1280,
  height: 720,
  videoCodec: 'avc1',
  audioCodec: 'mp4a',
  frameRate: 24,
  segmentDurationMs: 2000,
};

/** What every encoder makes of every video, in segments. */
const film = Uint8Array.from({ length: SEGMENTS * SEGMENT_BYTES }, (_, at) => at / SEGMENT_BYTES + at);

/**
 * Encoders look at this before each segment, so a pause also holds one that is already running, as
 * long as it hasn't passed `at`.
 */
let pause: { readonly at: number; readonly end: Promise<void> } | undefined;

/** From now on encoders stop after so many segments, until the function is called that this gives. */
export function pauseEncoders(at: number): () => void {
  // The promise runs its callback at once, so `goOn` is already the real `resolve` when the
  // returned function can be called.
  let goOn = () => {};
  const end = new Promise<void>(resolve => {
    goOn = resolve;
  });
  pause = { at, end };
  return () => {
    // Cleared so that encoders which reach `at` later don't wait. Those that wait already hold the
    // promise itself and go on with the next line.
    pause = undefined;
    goOn();
  };
}

/** Browsers stream videos like this; only the film is made up. */
const startEncoder = async (_source: string, { profile }: ProducerOptions) => ({
  plan: { ...plan, profile },
  async run(take: (segment: Uint8Array) => Promise<void>) {
    for (let index = 0; index < SEGMENTS; index++) {
      // With `at` 3, segments 0, 1 and 2 are handed over and the fourth waits. From 12 on nothing
      // is held, as the last index is 11.
      if (index === pause?.at) await pause.end;
      // Segment 1 is bytes 30,000 to 59,999. It begins with 30,001 modulo 256, which is 49, while
      // segment 0 begins with 0, so swapped segments show in the comparison.
      await take(film.slice(index * SEGMENT_BYTES, (index + 1) * SEGMENT_BYTES));
    }
    return true;
  },
  pause() {},
  close() {},
});

const sources = new Map<string, Blob>();

export type VideoPhone = Awaited<ReturnType<typeof startVideoPhone>>;

/** A phone with secure chats that streams videos. */
export async function startVideoPhone(
  name: string,
  server: Awaited<ReturnType<typeof startSecureServer>>,
  content?: DeviceContent,
) {
  vi.stubGlobal('MediaSource', class {});
  // `doMock` isn't hoisted and only affects later imports, so all these mocks have to stand before
  // `startPhone`.
  vi.doMock(ENCODER, () => ({ startEncoder }));
  vi.doMock(SOURCES, () => ({
    keepSource: async (ref: string) => void sources.set(ref, new Blob([SOURCE])),
    keptSource: async (ref: string) => sources.get(ref) ?? null,
    dropSource: async (ref: string) => void sources.delete(ref),
    keptSourceNames: async () => [...sources.keys()],
  }));
  // The jobs run in the caller's thread here. The async wrappers turn a result or a thrown error
  // into a promise, and the import waits until the mock is first loaded.
  vi.doMock(SEALING, async () => {
    const { segmentJobs } = await import('@/native/stand-ins/streaming-video/segment-sealing');
    return {
      sealSegment: async (...segment: Parameters<typeof segmentJobs.sealSegment>) =>
        segmentJobs.sealSegment(...segment),
      openSegment: async (...segment: Parameters<typeof segmentJobs.openSegment>) =>
        segmentJobs.openSegment(...segment),
    };
  });
  // Anew for each phone, as all its other modules.
  vi.doMock(MODULE, async () => {
    const { streamingVideoStandIn } = await import('@/native/stand-ins/streaming-video.web');
    return { streamingVideoModule: () => streamingVideoStandIn };
  });
  const phone = await startPhone(name, server, content);
  // Imported only after the start: modules are loaded anew for each phone, and a static import
  // could hold another instance with other files.
  const { files } = await import('@/platform/files.memory');
  const source = `${files.cache}lake.mov`;
  await files.write(source, SOURCE);
  return Object.assign(phone, {
    async film(other: { key: string }, caption: string): Promise<void> {
      const { conversation } = await phone.dialog(other);
      const video = { kind: 'video', name: 'lake.mov', uri: source, size: SOURCE.length } as const;
      await conversation.sendStreamingVideo({ source: video, caption });
    },
    /** What can be played of each video, by its caption. */
    async films(other: { key: string }): Promise<{ [caption: string]: 'beginning' | 'whole' | 'damaged' }> {
      const { conversation, messages } = await phone.dialog(other);
      const shown = messages.filter(({ mediaV2, deleted }) => mediaV2 && !deleted);
      const entries = shown.map(async message => {
        const { uri } = await conversation.mediaV2Resource(message);
        // An open video isn't read or compared: it counts as a beginning, however much of it has
        // arrived.
        if (message.mediaV2!.state === 'open') return [message.text, 'beginning'] as const;
        const isSame = Buffer.from(await files.read(uri)).equals(film);
        return [message.text, isSame ? 'whole' : 'damaged'] as const;
      });
      // Captions are the keys, so of two videos with the same caption only the later one is seen.
      // Tests need different ones.
      return Object.fromEntries(await Promise.all(entries));
    },
  });
}

export function endVideoPhones(): void {
  for (const module of [ENCODER, SOURCES, SEALING, MODULE]) vi.doUnmock(module);
  vi.unstubAllGlobals();
}
