import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { clearInterval, setInterval } from 'node:timers';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { BufferTarget, EncodedAudioPacketSource, EncodedPacket, Mp4OutputFormat, Output } from 'mediabunny';
import { NativeFailure, nativeModule, SharedObject } from './expo-core';
import type { Surroundings } from './surroundings';

const SAMPLES_A_SECOND = 44_100;
const PACKET_SECONDS = 1024 / SAMPLES_A_SECOND;
const SILENT_PACKET = Buffer.from('00c800802380', 'hex');
const SOUND_FORMAT = {
  codec: 'mp4a.40.2',
  numberOfChannels: 1,
  sampleRate: SAMPLES_A_SECOND,
  description: Buffer.from('1208', 'hex'),
};

/** What the microphone has recorded: nothing is to be heard in it, but it lasts as long as was spoken, and plays anywhere. */
async function recording(seconds: number): Promise<Uint8Array> {
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat(), target });
  const sound = new EncodedAudioPacketSource('aac');
  output.addAudioTrack(sound);
  await output.start();
  for (let time = 0; time < seconds; time += PACKET_SECONDS) {
    await sound.add(new EncodedPacket(SILENT_PACKET, 'key', time, PACKET_SECONDS), { decoderConfig: SOUND_FORMAT });
  }
  await output.finalize();
  return new Uint8Array(target.buffer!);
}

/** Sounds that don't begin with their length are over at once. */
const SHORT = 0.1;

function secondsOf(uri = ''): number {
  if (!uri.startsWith('file:') || !fs.existsSync(fileURLToPath(uri))) return SHORT;
  const sound = fs.readFileSync(fileURLToPath(uri));
  const header = sound.indexOf('mvhd');
  return header < 0 ? SHORT : sound.readUInt32BE(header + 20) / sound.readUInt32BE(header + 16) || SHORT;
}

class AudioPlayer extends SharedObject {
  isLoaded = true;
  volume = 1;
  isAudioSamplingSupported = false;
  private length: number;
  /** It goes on from its end, too, as soon as somebody sends it back. */
  private isWanted = false;
  /** Where it stood when it began to run. */
  private place = 0;
  private since: number | undefined;
  private rate = 1;
  private clock: NodeJS.Timeout | undefined;

  constructor(
    source?: { uri?: string } | null,
    private readonly updateInterval = 500,
  ) {
    super();
    this.length = secondsOf(source?.uri);
  }
  get duration() {
    return this.length;
  }
  get playing() {
    return this.since !== undefined;
  }
  get currentTime() {
    const run = this.since === undefined ? 0 : (this.rate * (performance.now() - this.since)) / 1000;
    return Math.min(this.length, this.place + run);
  }
  replace(source: { uri?: string }) {
    this.length = secondsOf(source.uri);
    this.goTo(0);
  }
  setPlaybackRate(rate: number) {
    this.goTo(this.currentTime);
    this.rate = rate;
  }
  play() {
    this.isWanted = true;
    this.goTo(this.currentTime);
  }
  pause() {
    this.isWanted = false;
    this.goTo(this.currentTime);
  }
  async seekTo(seconds: number) {
    this.goTo(Math.max(0, Math.min(this.length, seconds)));
  }
  remove() {
    this.pause();
  }

  private goTo(place: number) {
    clearInterval(this.clock);
    this.place = place;
    this.since = this.isWanted && place < this.length ? performance.now() : undefined;
    if (this.playing) {
      const left = (1000 * (this.length - place)) / this.rate;
      this.clock = setInterval(() => this.tick(), Math.min(this.updateInterval, left));
    }
    this.tell(false);
  }
  private tick() {
    const { currentTime } = this;
    if (currentTime < this.length) return this.tell(false);
    clearInterval(this.clock);
    this.place = currentTime;
    this.since = undefined;
    this.tell(true);
  }
  private tell(didJustFinish: boolean) {
    const { isLoaded, playing, currentTime, duration } = this;
    this.emit('playbackStatusUpdate', { isLoaded, playing, currentTime, duration, didJustFinish });
  }
}

const granted = { granted: true, status: 'granted', expires: 'never', canAskAgain: true };

export function audioModule(folder: string, mayRecord: () => boolean, { followers }: Surroundings) {
  const recorders = new Set<AudioRecorder>();
  followers.push(isInFront => {
    for (const recorder of recorders) {
      if (!isInFront && recorder.isRecording) recorder.pause();
      // Whoever has paused it.
      if (isInFront && recorder.isPaused) recorder.record();
    }
  });
  class AudioRecorder extends SharedObject {
    isRecording = false;
    isPaused = false;
    uri = '';
    private recordedMs = 0;
    private since = 0;
    async prepareToRecordAsync() {
      if (!mayRecord()) throw new NativeFailure('ERR_AUDIO_PERMISSION', 'Missing audio recording permissions.');
      const path = join(folder, 'cache/Audio', `recording-${randomUUID()}.m4a`);
      fs.mkdirSync(dirname(path), { recursive: true });
      fs.writeFileSync(path, '');
      this.uri = pathToFileURL(path).href;
      recorders.add(this);
    }
    record() {
      if (this.isRecording) return;
      this.isRecording = true;
      this.isPaused = false;
      this.since = performance.now();
    }
    pause() {
      if (this.isRecording) this.recordedMs += performance.now() - this.since;
      this.isRecording = false;
      this.isPaused = true;
    }
    async stop() {
      this.pause();
      recorders.delete(this);
      fs.writeFileSync(fileURLToPath(this.uri), await recording(this.recordedMs / 1000));
      return { canRecord: false, isRecording: false, durationMillis: this.recordedMs, url: this.uri };
    }
    getStatus() {
      const running = this.isRecording ? performance.now() - this.since : 0;
      const { isRecording, uri: url } = this;
      return { canRecord: true, isRecording, durationMillis: this.recordedMs + running, metering: -20, url };
    }
  }
  /** Sounds in a row, as ringing repeats them, never end by themselves. */
  class AudioPlaylist extends SharedObject {
    playing = false;
    volume = 1;
    play() {
      this.playing = true;
    }
    pause() {
      this.playing = false;
    }
    destroy() {
      this.playing = false;
    }
  }
  return nativeModule('ExpoAudio', {
    AudioPlayer,
    AudioRecorder,
    AudioPlaylist,
    AudioStream: class extends SharedObject {},
    later: { setAudioModeAsync: () => null, getRecordingPermissionsAsync: () => granted },
  });
}
