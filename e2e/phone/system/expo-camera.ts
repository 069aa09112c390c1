import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import Jimp from 'jimp-compact';
import { defineView, NativeFailure, nativeModule, threaded } from './expo-core';

/** `expo-camera`, in front of a grey wall. It takes photos, and its recorder has no picture when it is stopped. */
export function cameraModule(folder: string) {
  defineView(
    'ExpoCamera',
    ['facing', 'mode', 'zoom', 'mirror', 'videoQuality', 'videoBitrate', 'mute', 'flashMode', 'enableTorch', 'ratio'],
    ['onCameraReady', 'onMountError', 'onPictureSaved', 'onBarcodeScanned', 'onResponsiveOrientationChanged'],
  );
  let stop = () => {};
  const functions = {
    takePicture: threaded('ExpoCamera.takePicture', async ({ quality = 1 }: { quality?: number } = {}) => {
      const path = join(folder, 'cache/Camera', `${randomUUID()}.jpg`);
      fs.mkdirSync(join(folder, 'cache/Camera'), { recursive: true });
      const [width, height] = [1200, 1600];
      await new Jimp(width, height, 0x808080ff).quality(quality * 100).writeAsync(path);
      return { uri: pathToFileURL(path).href, width, height, format: 'jpg' };
    }),
    record: threaded('ExpoCamera.record', async () => {
      await new Promise<void>(resolve => {
        stop = resolve;
      });
      throw new NativeFailure('ERR_VIDEO_RECORDING_FAILED', 'Video recording failed: no valid data was produced');
    }),
    stopRecording: async () => stop(),
    pausePreview: async () => {},
    resumePreview: async () => {},
  };
  return nativeModule('ExpoCamera', {
    ViewPrototypes: { ExpoCamera: functions },
    isModernBarcodeScannerAvailable: false,
    toggleRecordingAsyncAvailable: false,
  });
}
