import { requireOptionalNativeModule } from 'expo';
import { NativeModules } from 'react-native';

/** The app's own native module of that name, or null in a build without it. Looked up anew on each call, since a module may load late. */
export function findNativeModule<Module>(name: string): Module | null {
  return requireOptionalNativeModule<Module>(name) ?? (NativeModules[name] as Module | undefined) ?? null;
}
