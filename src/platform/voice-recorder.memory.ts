import { files } from './files';
import type { VoiceRecorder } from './voice-recorder';

/** A test's microphone: what it records, how loud it is, and the recorders that hold it. */
export const microphone = { content: new Uint8Array([1, 2, 3]), level: -20, held: new Set<VoiceRecorder>() };

export async function createVoiceRecorder(_options: { metering: boolean }): Promise<VoiceRecorder> {
  const uri = `${files.cache}voice-${microphone.held.size}.m4a`;
  const recorder: VoiceRecorder = {
    uri,
    record() {},
    pause() {},
    metering: () => microphone.level,
    stop: () => files.write(uri, microphone.content),
    release: () => void microphone.held.delete(recorder),
  };
  microphone.held.add(recorder);
  return recorder;
}
