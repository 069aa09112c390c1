import { useLayoutEffect, useState } from 'react';
import { loadLanguagePreference } from '@/core/i18n/language-preference';
import { isFirstVisit } from '@/platform/first-visit';
import { loadChatAuraPreference } from '@/ui/theme/chat-aura-preference';
import { loadThemePreference } from '@/ui/theme/theme-preference';

/** The language is waited for no longer than this: a late one changes the texts in place. */
const LANGUAGE_PATIENCE_MS = 1500;

/** Reads the choices of this device anew. Never fails. */
export async function loadStoredLook(): Promise<void> {
  await Promise.all([loadLanguagePreference(), loadThemePreference(), loadChatAuraPreference()]);
}

/** Reads language, theme and aura at the start; true once texts can be shown. */
export function useStoredLook(): boolean {
  const [isLanguageReady, setLanguageReady] = useState(isFirstVisit);
  useLayoutEffect(() => {
    if (isFirstVisit()) return;
    const show = () => setLanguageReady(true);
    const timer = setTimeout(show, LANGUAGE_PATIENCE_MS);
    void loadLanguagePreference().then(show);
    void loadThemePreference();
    void loadChatAuraPreference();
    return () => clearTimeout(timer);
  }, []);
  return isLanguageReady;
}
