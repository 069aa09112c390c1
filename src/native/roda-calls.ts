import { findNativeModule } from './find-module';

/** The handle of the system's call service, null where there is none. Nothing calls its operations: holding it keeps it loaded. */
export function nativeCalls(): object | null {
  return findNativeModule<object>('RodaCalls');
}
