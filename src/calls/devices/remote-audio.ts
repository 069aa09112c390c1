import { androidAudio } from '@/native/android-audio';
import type { AudioRoute, CallAudioOutputs } from '@/native/android-runtime';
import { incomingSound } from '@/platform/call-voices';
import type { TrackStream } from '@/platform/media-stream';

/** Where a call is heard, and how to change that. */
export type CallOutput = {
  outputs(): Promise<CallAudioOutputs>;
  /** Gives back the outputs after the switch. */
  select(id: string): Promise<CallAudioOutputs>;
};

export type RemoteCallAudio = CallOutput & {
  /** Finds out whether the contact can be heard, and tells `blocked`. */
  play(): Promise<void>;
  /** Begins the sound anew, after `ready`. */
  recover(ready?: Promise<unknown>): Promise<void>;
  close(): void;
};

type Options = {
  route?: AudioRoute;
  /** Resolves when the own microphone is in place, or the call over. Before, the phone would play the call as music. */
  captureReady: Promise<unknown>;
  /** Told whether something keeps the contact from being heard. */
  blocked(isBlocked: boolean): void;
};

/** Lets the contact be heard, until `close`. */
export function attachAudio(
  stream: TrackStream,
  { route = 'receiver', captureReady, blocked }: Options,
): RemoteCallAudio {
  const audio = androidAudio();
  const endAudio = () => audio.endAudio().catch(() => {});
  let isClosed = false;
  let hasBegun = false;
  let hasFailed = false;

  const silence = incomingSound.play(stream);
  const begun = begin();
  const changes = audio.addListener('changed', () => void check().catch(() => {}));

  async function begin() {
    await captureReady;
    if (isClosed) return;
    try {
      await audio.beginAudio(route);
    } catch {
      hasFailed = true;
      if (!isClosed) blocked(true);
      return;
    }
    if (isClosed) await endAudio();
    else hasBegun = true;
  }

  async function check() {
    await begun;
    if (isClosed) return;
    if (hasFailed) return blocked(true);
    const { notice } = await audio.outputs();
    if (!isClosed) blocked(Boolean(notice));
  }

  return {
    outputs: audio.outputs,
    select: selectOutput,
    async play() {
      await captureReady;
      await check();
    },
    async recover(ready) {
      await ready;
      await begun;
      if (isClosed) return;
      await audio.beginAudio(route);
      await endAudio();
      hasFailed = false;
      await check();
    },
    close() {
      if (isClosed) return;
      isClosed = true;
      changes.remove();
      silence();
      if (hasBegun) void endAudio();
      try {
        stream.release?.(false);
      } catch {
        // The connection has freed it already.
      }
    },
  };
}

/** The outputs before the contact's sound is there. */
export function prepareCallOutput(isOver: () => boolean): CallOutput {
  return {
    outputs: () => androidAudio().outputs(),
    async select(id) {
      if (isOver()) throw new Error('Разговор уже завершён.');
      return selectOutput(id);
    },
  };
}

async function selectOutput(id: string): Promise<CallAudioOutputs> {
  if (!id) throw new Error('Выберите аудиоустройство.');
  return androidAudio().select(id);
}
