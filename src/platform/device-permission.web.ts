import type { CapturePermission } from './device-permission';

export async function hasPermission(kind: CapturePermission): Promise<boolean> {
  // Not every browser knows this question. Opening the device answers it, too.
  const status = await navigator.permissions?.query({ name: kind as PermissionName }).catch(() => undefined);
  return status?.state === 'granted';
}

/** A browser asks only when it opens the device, so it is opened for a moment. */
export async function askPermission(kind: CapturePermission): Promise<boolean> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia(kind === 'camera' ? { video: true } : { audio: true });
    for (const track of stream.getTracks()) track.stop();
    return true;
  } catch (error) {
    if (error instanceof DOMException && error.name === 'NotAllowedError') return false;
    throw error;
  }
}
