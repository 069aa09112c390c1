import { findNativeModule } from '@/native/find-module';

/** The phone's own question whether the person holding it may use it: biometrics, or the code of the screen lock. */
export type DeviceAuthentication = {
  /** Whether the phone has any lock to ask for. */
  isEnrolled(): Promise<boolean>;
  /** False when the person refuses or doesn't pass. */
  ask(texts: { title: string; cancel: string; code: string }): Promise<boolean>;
};

type LocalAuthentication = {
  /** 0 for none at all. */
  getEnrolledLevelAsync(): Promise<number>;
  authenticateAsync(options: object): Promise<{ success: boolean }>;
};

const authentication = () => findNativeModule<LocalAuthentication>('ExpoLocalAuthentication');

export const deviceAuthentication: DeviceAuthentication = {
  isEnrolled: async () => ((await authentication()?.getEnrolledLevelAsync()) ?? 0) > 0,
  async ask({ title, cancel, code }) {
    const answer = await authentication()?.authenticateAsync({
      promptMessage: title,
      cancelLabel: cancel,
      fallbackLabel: code,
      disableDeviceFallback: false,
      biometricsSecurityLevel: 'strong',
    });
    return answer?.success ?? false;
  },
};
