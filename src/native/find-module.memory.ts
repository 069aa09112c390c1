const provided = new Map<string, unknown>();

export function findNativeModule<Module>(name: string): Module | null {
  return (provided.get(name) as Module | undefined) ?? null;
}

/** Puts a test's own module in the place of the native one; null takes it away again. */
export function provideNativeModule(name: string, module: object | null): void {
  if (module) provided.set(name, module);
  else provided.delete(name);
}
