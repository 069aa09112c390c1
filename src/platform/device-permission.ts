// biome-ignore lint/correctness/useReactNativePlatformComponents: the browser has the file beside this one
import { PermissionsAndroid } from 'react-native';

export type CapturePermission = 'camera' | 'microphone';

const names = {
  camera: PermissionsAndroid.PERMISSIONS.CAMERA,
  microphone: PermissionsAndroid.PERMISSIONS.RECORD_AUDIO,
} as const;

export function hasPermission(kind: CapturePermission): Promise<boolean> {
  return PermissionsAndroid.check(names[kind]);
}

/** Shows the system's question, unless the answer is known. Gives back whether the app may now. */
export async function askPermission(kind: CapturePermission): Promise<boolean> {
  return (await PermissionsAndroid.request(names[kind])) === PermissionsAndroid.RESULTS.GRANTED;
}
