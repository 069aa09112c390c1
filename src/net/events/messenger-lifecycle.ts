import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { nativeReceptionTrace } from './reception-trace';

const INBOXES = ['personal', 'groups'] as const;
export type InboxTopic = (typeof INBOXES)[number];

export type LifecycleListeners = {
  /** The app came to the front, or the phone's service has news. */
  wake(): void;
  /** Takes the place of `wake` where the news is in one inbox only. */
  inbox?(topic: InboxTopic): void;
};

/** Gives back the function that ends the watch. */
export function watchMessengerLifecycle({ wake, inbox }: LifecycleListeners): () => void {
  const endState = appState.watch(state => {
    if (state === 'active') wake();
  });
  const subscription = androidRuntime().addListener('wake', ({ topic }) => {
    nativeReceptionTrace('js-wake');
    const own = INBOXES.find(known => known === topic);
    if (inbox && own) inbox(own);
    else wake();
  });
  return () => {
    endState();
    subscription.remove();
  };
}
