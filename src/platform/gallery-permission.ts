// biome-ignore lint/correctness/useReactNativePlatformComponents: the browser has the file beside this one
import { PermissionsAndroid, Platform } from 'react-native';

const ANDROID_10 = 29;

/** Whether photos and videos may be put into the phone's gallery. Only an older Android than 10 asks its owner. */
export async function askGalleryPermission(): Promise<boolean> {
  if (Number(Platform.Version) >= ANDROID_10) return true;
  const answer = await PermissionsAndroid.request(PermissionsAndroid.PERMISSIONS.WRITE_EXTERNAL_STORAGE);
  return answer === PermissionsAndroid.RESULTS.GRANTED;
}
