import { activateKeepAwakeAsync, deactivateKeepAwake } from 'expo-keep-awake';

/** The screen stays on while any key is on. */
export async function keepScreenAwake(key: string, on: boolean): Promise<void> {
  await (on ? activateKeepAwakeAsync(key) : deactivateKeepAwake(key));
}
