import { findNativeModule } from './find-module';

/** Null where there is none. Nothing uses it: the system's call service is reached through `androidRuntime`. */
export function nativeCalls(): object | null {
  return findNativeModule<object>('RodaCalls');
}
