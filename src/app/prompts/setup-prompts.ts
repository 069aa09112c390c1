import { useEffect } from 'react';
import { AppState, Platform } from 'react-native';
import { language } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { useMessenger } from '@/screens/shell/messenger-context';
import { mediaViewerCount, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { androidSetupPrompts, type SetupPrompt } from './setup-prompt-queue';
import { badgeSetupTexts, fullScreenSetupTexts } from './setup-texts.words';

/** From this version on, a phone shows calls over the whole screen only to apps that may do so. */
const ANDROID_14 = 34;

/** Has the phone ask for what it lacks, while people are `atHome` and nobody calls. */
export function useSetupPrompts(atHome: boolean): void {
  const { owner, isCalling } = useMessenger(({ hub, chatCovered }) => ({
    owner: hub?.publicKey,
    isCalling: !!hub?.calls.isCalling || chatCovered,
  }));
  const isQuiet = atHome && !isCalling;
  useIncomingCallSetup(owner, isQuiet);
  useBadgeUpdateSetup(owner, isQuiet);
}

/** Has the phone ask whether calls may fill the screen of a locked phone, at a quiet moment for `owner`. */
function useIncomingCallSetup(owner: string | undefined, eligible: boolean): void {
  const isAsked = Platform.OS === 'android' && Number(Platform.Version) >= ANDROID_14;
  const phone = androidRuntime();
  useSetupPrompt(isAsked && eligible ? owner : undefined, language(), owner => ({
    kind: 'calls',
    request: async () => (await phone.requestFullScreenSetup?.(owner, fullScreenSetupTexts(language()))) ?? false,
    cancel: () => void phone.cancelFullScreenSetup?.().catch(() => {}),
  }));
}

/** The same for the number on the app's icon. */
export function useBadgeUpdateSetup(owner: string | undefined, eligible: boolean): void {
  const phone = androidRuntime();
  useSetupPrompt(phone.requestBadgeSetup && eligible ? owner : undefined, language(), owner => ({
    kind: 'badges',
    request: async () => (await phone.requestBadgeSetup?.(owner, badgeSetupTexts(language()))) ?? false,
    cancel: () => void phone.cancelBadgeSetup?.().catch(() => {}),
  }));
}

function useSetupPrompt(
  owner: string | undefined,
  language: string,
  prompt: (owner: string) => Omit<SetupPrompt, 'canRun'>,
): void {
  const isCovered = useMediaViewerVisible();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the prompt changes with the owner and the language
  useEffect(() => {
    if (!owner || isCovered) return;
    const queue = androidSetupPrompts;
    const phone = androidRuntime();
    let isSetUp = true;
    const unregister = queue.register({
      ...prompt(owner),
      canRun: () => isSetUp && appState.current === 'active' && mediaViewerCount() === 0,
    });
    const unwatch = appState.watch(state => (state === 'active' ? queue.resume() : queue.pause()));
    const subscriptions = [
      phone.addListener('wake', ({ topic }) => topic === 'ready' && queue.check()),
      // An older module says it only of things that nobody here has asked.
      ...(phone.requestBadgeSetup ? [phone.addListener('setup', () => queue.dismissed())] : []),
      // Also after a question of the system's own, during which the app stays active.
      ...(Platform.OS === 'android' ? [AppState.addEventListener('focus', () => queue.resume())] : []),
    ];
    return () => {
      isSetUp = false;
      unwatch();
      for (const subscription of subscriptions) subscription.remove();
      unregister();
    };
  }, [owner, language, isCovered]);
}
