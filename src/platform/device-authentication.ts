import { authenticateAsync, getEnrolledLevelAsync, SecurityLevel } from 'expo-local-authentication';
import { Platform } from 'react-native';

/** Before it, "strong" can't be asked together with the code of the screen lock. */
const ANDROID_11 = 30;

/** The phone's own question whether the person holding it may use it: biometrics, or the code of the screen lock. */
export type DeviceAuthentication = {
  /** Whether the phone has any lock to ask for. */
  isEnrolled(): Promise<boolean>;
  /** False when the person refuses or doesn't pass. */
  ask(texts: { title: string; cancel: string; code: string }): Promise<boolean>;
};

export const deviceAuthentication: DeviceAuthentication = {
  isEnrolled: async () => (await getEnrolledLevelAsync()) !== SecurityLevel.NONE,
  async ask({ title, cancel, code }) {
    const { success } = await authenticateAsync({
      promptMessage: title,
      cancelLabel: cancel,
      fallbackLabel: code,
      disableDeviceFallback: false,
      biometricsSecurityLevel: Number(Platform.Version) < ANDROID_11 ? 'weak' : 'strong',
    });
    return success;
  },
};
