import { useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { type TogetherSource, useTogetherSourceGetter } from '../../recipients/sources';

/** The group into which a step is carried. */
export function useDestination() {
  const sources = useTogetherSourceGetter();
  const [targetId, setTarget] = useState<string>();
  const [moved, setMoved] = useState<TogetherSource>();
  return {
    targetId,
    setTarget,
    /** The other groups into which a step of this one can be carried. */
    targetsFrom: ({ target }: OpenChat) =>
      sources().filter(({ id, chat, writable }) => chat.summary && writable && id !== target),
    /** That group, from when all is about it. */
    moved,
    move: () => setMoved(sources().find(({ id }) => id === targetId)),
  };
}
