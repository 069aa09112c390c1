import { useEffect, useMemo } from 'react';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import { type ComposerDraftSession, createComposerDraft } from './composer-draft';

/**
 * The draft of the chat on screen; what was typed for another chat is never among it. Whoever shows the text reads it with
 * `usePart`: the chat around it isn't drawn with each letter.
 */
export function useComposerDraft(owner: string | undefined, target: ChatTargetKey): ComposerDraftSession {
  const draft = useMemo(() => createComposerDraft(owner, target), [owner, target]);
  useEffect(() => draft.open(), [draft]);
  return draft;
}
