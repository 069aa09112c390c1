import { useEffect, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { type ChallengeDraft, loadChallengeDraft } from '@/model/activities/challenge/drafts';

export const DRAFT_UNREADABLE = 'Сохранённый шаг пока недоступен в истории. Дождитесь синхронизации и повторите.';

type Known = { chat: OpenChat | undefined; draft?: ChallengeDraft | undefined; isUnreadable?: boolean };

/** The challenge that was begun in a group and isn't out yet. `keep` says what is stored of it now. */
export function useSavedDraft(chat: OpenChat | undefined) {
  const [known, setKnown] = useState<Known>({ chat: undefined });
  useEffect(() => {
    if (!chat) return;
    let isWanted = true;
    const say = (found: Omit<Known, 'chat'>) => isWanted && setKnown({ chat, ...found });
    loadChallengeDraft(chat).then(
      draft => say({ draft }),
      () => say({ isUnreadable: true }),
    );
    return () => {
      isWanted = false;
    };
  }, [chat]);
  const isKnown = known.chat === chat;
  return {
    isLoading: !isKnown,
    draft: isKnown ? known.draft : undefined,
    isUnreadable: isKnown && !!known.isUnreadable,
    keep: (draft?: ChallengeDraft) => setKnown({ chat, draft }),
  };
}
