import type { MessengerHub } from '@/screens/shell/messenger-context';

/** `error` is a Russian text, or the empty one. */
export type MessengerRuntimeState = { hub: MessengerHub | null; error: string };

/** Calls `listener` at once and after every change; gives back the function that ends it. The hub itself goes on without listeners. */
export type AttachMessenger = (listener: (state: MessengerRuntimeState) => void) => () => void;

/** The engine of personal chats attaches here. Without it there is never a hub. */
export const attachMessengerRuntime: AttachMessenger = listener => {
  listener({ hub: null, error: '' });
  return () => {};
};
