import { missingPart } from '@/basics/outage';
import { createSerialQueue } from '@/basics/serial-queue';
import { keyValueStore } from '@/platform/key-value-store';
import { deviceLocale } from '@/platform/locale';
import {
  applyLanguage,
  environmentLocales,
  LANGUAGE_KEY,
  type Language,
  loadTexts,
  preferredLanguage,
} from './language';

/** The locale tag that the device is set to, or what the runtime reports instead. */
export function deviceLocales(): string[] {
  try {
    const tag = deviceLocale();
    if (tag) return [tag];
  } catch {
    // A device that can't name its locale is asked through the runtime.
  }
  return environmentLocales();
}

/** Keeps the language that the user chose for this device. The latest wish wins over a slower load or save. */
export function createLanguagePreference(store = keyValueStore) {
  const queue = createSerialQueue();
  let saves = 0;
  let isApplied = false;
  let loading: Promise<void> | undefined;

  async function load(): Promise<void> {
    const savesBefore = saves;
    const locales = deviceLocales();
    // The store may take a while: until then people see the language of their device.
    if (!isApplied && !saves) applyLanguage(preferredLanguage(undefined, locales));
    await queue.idle(LANGUAGE_KEY);
    let stored: string | null;
    try {
      stored = await store.getItem(LANGUAGE_KEY);
    } catch {
      return; // The language that is in force stays.
    }
    if (saves !== savesBefore) return;
    applyLanguage(preferredLanguage(stored, locales));
    isApplied = true;
  }

  return {
    /** Applies the stored choice, or the device's language. Never fails. */
    loadLanguagePreference(): Promise<void> {
      loading ??= load().finally(() => {
        loading = undefined;
      });
      return loading;
    },

    /** Stores and applies a choice; when it can't be stored, it fails and the language stays. */
    saveLanguagePreference(code: Language): Promise<void> {
      saves++;
      return queue.run(LANGUAGE_KEY, async () => {
        await loadTexts(code).catch(() => {
          // In a browser they come from the server.
          throw missingPart();
        });
        await store.setItem(LANGUAGE_KEY, code);
        applyLanguage(code);
        isApplied = true;
      });
    },
  };
}

export const { loadLanguagePreference, saveLanguagePreference } = createLanguagePreference();
