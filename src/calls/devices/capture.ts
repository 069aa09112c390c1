import { androidAudio } from '@/native/android-audio';
import type { AudioRoute } from '@/native/android-runtime';
import { fromDevice, REFUSED } from '@/platform/capture-failure';
import type { CapturePermission } from '@/platform/device-permission';
import { type CameraFacing, openCamera, openMicrophone, type TrackStream } from '@/platform/media-stream';
import { requestPermission } from '@/platform/request-permission';
import { callVideoCaptureProfile } from '../session/sdp-profile';
import { appVisible } from './call-environment';
import { beginCallPermission } from './call-permission';
import { nativeCaptureLease } from './capture-lease';

/**
 * The microphone, with the call's audio begun on `route`: it ends when the last track has. `isCancelled` is asked
 * after each wait; a call that is over by then fails.
 */
export async function getMicrophone(
  route: AudioRoute = 'receiver',
  isCancelled: () => boolean = () => false,
): Promise<TrackStream> {
  const stopWhenCancelled = () => {
    if (isCancelled()) throw new Error('Вызов отменён.');
  };
  await capturePermission('microphone');
  stopWhenCancelled();
  const audio = androidAudio();
  await audio.beginAudio(route);
  const endAudio = () => void audio.endAudio().catch(() => {});
  let microphone: TrackStream | undefined;
  try {
    stopWhenCancelled();
    microphone = nativeCaptureLease(await fromDevice('microphone', openMicrophone), endAudio);
    stopWhenCancelled();
    return microphone;
  } catch (error) {
    if (microphone) for (const track of microphone.getTracks()) track.stop();
    else endAudio();
    throw error;
  }
}

/** `ceiling`: how many bits a second the picture may take, which decides its size. */
export async function getCamera(facing: CameraFacing = 'user', ceiling?: number): Promise<TrackStream> {
  await capturePermission('camera');
  const picture = { facingMode: facing, ...callVideoCaptureProfile(ceiling) };
  return nativeCaptureLease(await fromDevice('camera', () => openCamera(picture)), () => {});
}

async function capturePermission(device: CapturePermission): Promise<void> {
  // Out of sight the system asks nothing, so a call must hear of the way back.
  const finish = appVisible() ? beginCallPermission(true) : () => {};
  try {
    if (!(await fromDevice(device, () => requestPermission(device)))) throw new Error(REFUSED[device]);
  } finally {
    finish(appVisible());
  }
}
