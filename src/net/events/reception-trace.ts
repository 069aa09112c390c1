import { androidRuntime } from '@/native/android-runtime';

/** Notes a step of reception or of a call in the phone's diagnostics. Nothing waits for it, and it never fails. */
export function nativeReceptionTrace(label: string): void {
  try {
    androidRuntime()
      .receptionTrace?.(label)
      ?.catch(() => {});
  } catch {
    // A diagnostic must not stop what it describes.
  }
}
