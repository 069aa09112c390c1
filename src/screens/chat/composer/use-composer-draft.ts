import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import { type ComposerDraftSession, createComposerDraft, type DraftState } from './composer-draft';

/** The draft of the chat on screen; what was typed for another chat is never among it. */
export function useComposerDraft(
  owner: string | undefined,
  target: ChatTargetKey,
): { draft: ComposerDraftSession } & DraftState {
  const draft = useMemo(() => createComposerDraft(owner, target), [owner, target]);
  useEffect(() => draft.open(), [draft]);
  return { draft, ...useSyncExternalStore(draft.watch, draft.state) };
}
