import type { AudioRoute, CallAudioOutputs } from '@/native/android-runtime';
import { type MediaTrack, streamForTrack, type TrackStream } from '@/platform/media-stream';
import { attachAudio, type CallOutput, prepareCallOutput, type RemoteCallAudio } from '../devices/remote-audio';
import { watchTrack } from './tracks';

const OVER = 'Разговор уже завершён.';

type SoundOptions = {
  /** Resolves when the own microphone is in place, or the call over. */
  captureReady: Promise<void>;
  isClosed(): boolean;
  blocked(isBlocked: boolean): void;
};

/** The contact's voice, and where it is heard. */
export class ContactSound {
  private audio: RemoteCallAudio | undefined;
  private pending: CallOutput | undefined;
  private route: AudioRoute = 'receiver';

  constructor(private readonly options: SoundOptions) {}

  /** From now on the output can be chosen. */
  prepare(route: AudioRoute): void {
    this.route = route;
    this.pending = prepareCallOutput(this.options.isClosed);
  }

  play(track: MediaTrack): void {
    const { captureReady, blocked } = this.options;
    this.audio?.close();
    this.audio = attachAudio(streamForTrack(track), { route: this.route, captureReady, blocked });
  }

  async outputs(): Promise<CallAudioOutputs> {
    return this.output().outputs();
  }

  async select(id: string): Promise<CallAudioOutputs> {
    const output = this.output();
    const outputs = await output.select(id);
    if (this.options.isClosed()) throw new Error(OVER);
    // The voice that has come meanwhile began where it was to begin.
    const isOutdated = this.audio !== undefined && this.audio !== output && outputs.selected !== '';
    return isOutdated ? this.audio!.select(outputs.selected) : outputs;
  }

  /** Looks whether the contact can be heard. */
  async check(): Promise<void> {
    await this.audio?.play();
  }

  /** Begins the sound anew, after `ready`. */
  async recover(ready?: Promise<unknown>): Promise<void> {
    await this.audio?.recover(ready);
  }

  close(): void {
    this.audio?.close();
    this.audio = undefined;
  }

  private output(): CallOutput {
    if (this.options.isClosed()) throw new Error(OVER);
    const output = this.audio ?? this.pending;
    if (!output) throw new Error('Дождитесь соединения со звуком собеседника.');
    return output;
  }
}

/** The contact's picture. */
export class ContactVideo {
  stream: TrackStream | undefined;
  private unwatch = () => {};

  constructor(private readonly changed: () => void) {}

  show(track: MediaTrack): void {
    this.close();
    this.stream = streamForTrack(track);
    this.unwatch = watchTrack(track, () => {
      if (track.readyState === 'ended') this.close();
      this.changed();
    });
    this.changed();
  }

  close(): void {
    this.unwatch();
    try {
      this.stream?.release?.();
    } catch {
      // The connection has freed it already.
    }
    this.stream = undefined;
  }
}
