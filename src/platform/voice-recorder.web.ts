import { createSerialQueue } from '@/basics/serial-queue';
import { fromDevice } from './capture-failure';
import { contentAt } from './file-content';
import { files } from './files';
import { reportLossOf } from './microphone-loss.web';
import { newCacheFile } from './new-cache-file';
import { noteLength } from './recording-length';
import { loadVoiceEncoder } from './voice-encoder.web';
import { VOICE_FORMAT } from './voice-format';
import type { VoiceRecorder } from './voice-recorder';

/** The browser closes a piece of the file that often, in milliseconds. Asking it in between gives nothing. */
const PIECE = 250;
/** So long a microphone may take until it gives sound, in milliseconds. */
const LONGEST_START = 2000;
/** Pieces go to the disk together, as each write copies the file. A killed page loses at most that much. */
const PORTION = 1000;
const FORMAT = { mimeType: 'audio/mp4', audioBitsPerSecond: VOICE_FORMAT.bitsPerSecond };

export async function createVoiceRecorder({ metering }: { metering: boolean }): Promise<VoiceRecorder> {
  // Firefox records no MPEG-4.
  const encode = MediaRecorder.isTypeSupported(FORMAT.mimeType) ? undefined : await loadVoiceEncoder();
  const { stream, recorder } = await openMicrophone(encode ? {} : FORMAT);
  const uri = newCacheFile('.m4a');
  const meter = metering || encode ? createMeter(stream) : undefined;
  // Firefox opens a microphone before it gives any sound: whoever spoke at once would lose the first words.
  if (encode) await meter?.begun;
  const writes = createSerialQueue();
  let pieces: Blob[] = [];
  let lastWrite = 0;
  let isReleased = false;
  /** How long it has recorded in milliseconds, and since when it does again. */
  let length = 0;
  let since: number | undefined;

  function endStretch(): void {
    if (since !== undefined) length += performance.now() - since;
    since = undefined;
  }

  async function finish(recording: Blob): Promise<Uint8Array> {
    if (encode) return encode(recording);
    const content = new Uint8Array(await recording.arrayBuffer());
    noteLength(content, length / 1000);
    return content;
  }

  function write(): Promise<void> {
    lastWrite = performance.now();
    return writes.run(uri, async () => {
      const portion = pieces;
      pieces = [];
      const content = new Uint8Array(await new Blob(portion).arrayBuffer());
      // The caller deletes the file then: it must not come back.
      if (!content.length || isReleased) return;
      await files.append(uri, content).catch((error: Error) => {
        pieces = [...portion, ...pieces];
        throw error;
      });
    });
  }

  /** What the disk doesn't take now comes with the next write, the last of which is that of `stop`. */
  const writeOn = () => void write().catch(() => {});

  recorder.addEventListener('dataavailable', ({ data }) => {
    pieces.push(data);
    // The very first piece holds no sound yet.
    if (pieces.length > 1 && performance.now() - lastWrite >= PORTION) writeOn();
  });

  return {
    uri,
    record() {
      if (recorder.state === 'paused') recorder.resume();
      else if (recorder.state === 'inactive') recorder.start(PIECE);
      since ??= performance.now();
    },
    pause() {
      endStretch();
      // One whose microphone was taken away has ended by itself.
      if (recorder.state !== 'inactive') recorder.pause();
      writeOn();
    },
    metering: () => meter?.level(),
    async stop() {
      endStretch();
      if (recorder.state !== 'inactive') {
        const ended = new Promise(resolve => recorder.addEventListener('stop', resolve, { once: true }));
        recorder.stop();
        await ended;
      }
      // What a full disk refuses can wait long: nobody listens meanwhile.
      closeMicrophone(stream);
      await write();
      const recording = await contentAt(uri);
      if (recording) await files.write(uri, await finish(recording));
    },
    release() {
      isReleased = true;
      if (recorder.state !== 'inactive') recorder.stop();
      closeMicrophone(stream);
      meter?.close();
    },
  };
}

async function openMicrophone(format: MediaRecorderOptions) {
  const stream = await fromDevice('microphone', () =>
    navigator.mediaDevices.getUserMedia({ audio: { channelCount: VOICE_FORMAT.channels } }),
  );
  try {
    const recorder = new MediaRecorder(stream, format);
    reportLossOf(stream, () => recorder.state === 'paused');
    return { stream, recorder };
  } catch (error) {
    closeMicrophone(stream);
    throw error;
  }
}

function closeMicrophone(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

function createMeter(stream: MediaStream) {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  analyser.fftSize = 1024;
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return {
    begun: new Promise<unknown>(resolve => {
      context.addEventListener('statechange', resolve);
      setTimeout(resolve, LONGEST_START);
    }),
    level() {
      if (context.state !== 'running') return undefined;
      analyser.getFloatTimeDomainData(samples);
      let sum = 0;
      for (const sample of samples) sum += sample * sample;
      return Math.max(-160, 10 * Math.log10(sum / samples.length));
    },
    close: () => void context.close(),
  };
}
