import { useMemo } from 'react';
import { usePart } from '@/basics/use-part';
import { watchGroups } from '@/chat/groups/runtime/use-groups';
import { useMessengerSource } from './messenger-context';

/**
 * What `read` finds in an open chat, with one contact or with a group. It is called again after every change of the chats; the
 * component is drawn again only when it finds something else.
 */
export function useChatPart<Part>(read: () => Part): Part {
  const { watch } = useMessengerSource();
  const source = useMemo(
    () => ({
      current: () => undefined,
      watch(listener: () => void) {
        const ends = [watch(listener), watchGroups(listener)];
        return () => {
          for (const end of ends) end();
        };
      },
    }),
    [watch],
  );
  return usePart(source, read);
}
