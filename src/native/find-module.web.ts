/** A browser has none of the app's native modules. */
export function findNativeModule<Module>(_name: string): Module | null {
  return null;
}
