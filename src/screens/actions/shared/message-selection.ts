import { useState } from 'react';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';
import { useBackRequest } from '@/ui/kit/windows/back-request';

const nothing: ReadonlySet<string> = new Set();

/** The messages of a chat that are selected, to do something with all of them. */
export function useMessageSelection<Message extends AnyMessage>(messages: readonly Message[]) {
  const [keys, setKeys] = useState<ReadonlySet<string>>();
  const cancelSelection = () => setKeys(undefined);
  useBackRequest(keys !== undefined, cancelSelection);
  return {
    isOpen: keys !== undefined,
    keys: keys ?? nothing,
    messages: keys ? messages.filter(message => keys.has(keyInChat(message))) : [],
    /** Selects the message, or no longer. The first one opens the selection. */
    toggle(message: Message): void {
      const next = new Set(keys);
      if (!next.delete(keyInChat(message))) next.add(keyInChat(message));
      setKeys(next);
    },
    cancelSelection,
  };
}
