import { createListeners } from '@/basics/listeners';
import { keyValueStore } from '@/platform/key-value-store';
import { defaultTheme, type ThemeId, validTheme } from './themes';

/** The chosen theme of this device, as its plain id. */
const THEME_KEY = 'roda.theme.v1';

const listeners = createListeners();
let current = defaultTheme;

export function themePreference(): ThemeId {
  return current;
}

/** Calls `listener` after every load and save, also when the theme stayed the same. */
export function watchThemePreference(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Never fails: a theme that can't be read leaves the current one. */
export async function loadThemePreference(): Promise<ThemeId> {
  try {
    current = validTheme(await keyValueStore.getItem(THEME_KEY));
  } catch {
    // The look is no reason to stop the start.
  }
  listeners.notify();
  return current;
}

/** Fails with the storage's failure, and then nothing changes. */
export async function saveThemePreference(id: ThemeId): Promise<void> {
  await keyValueStore.setItem(THEME_KEY, id);
  current = id;
  listeners.notify();
}
