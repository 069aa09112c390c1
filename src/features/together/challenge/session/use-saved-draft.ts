import { useEffect, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import {
  type ChallengeDraft,
  loadChallengeDraft,
  removeChallengeDraft,
  saveChallengeDraft,
} from '@/model/activities/challenge/drafts';
import { type ChallengeStart, sameChallengePacket } from '@/model/activities/challenge/packet';
import type { ChallengeIndex, ChallengeThread } from '@/model/activities/challenge/threads';
import { stepAuthor } from '@/model/activities/chat-steps';
import { challengesOf } from '../sending/put-steps';

export const DRAFT_UNREADABLE = 'Сохранённый шаг пока недоступен в истории. Дождитесь синхронизации и повторите.';

type Known = { chat: OpenChat | undefined; draft?: ChallengeDraft | undefined; isUnreadable?: boolean };

/** The challenge that was begun in a group and isn't out yet. */
export function useSavedDraft(chat: OpenChat | undefined, index: ChallengeIndex) {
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
  const draft = isKnown ? known.draft : undefined;
  const started = chat && draft && startOf(draft, index, chat.publicKey);
  const launch = started?.launch?.entry.message;

  const remove = async () => {
    if (chat) await removeChallengeDraft(chat);
    setKnown({ chat });
  };
  // Until then somebody's arrival can keep the last message from leaving: it has to be written anew.
  const isOut = !!launch && launch.status !== 'pending';
  // biome-ignore lint/correctness/useExhaustiveDependencies: once is enough, and what fails goes with the next visit
  useEffect(() => {
    if (isOut) remove().catch(() => {});
  }, [isOut]);

  return {
    isLoading: !isKnown,
    draft: launch ? undefined : draft,
    /** What stands in the chat already of the draft. */
    started: launch ? undefined : started,
    isUnreadable: isKnown && !!known.isUnreadable,
    async keep(next: ChallengeDraft) {
      await saveChallengeDraft(chat!, next);
      setKnown({ chat, draft: next });
    },
    remove,
  };
}

/** Also says so of one that can't be read. */
export async function hasSavedDraft(chat: OpenChat): Promise<boolean> {
  try {
    const draft = await loadChallengeDraft(chat);
    return !!draft && !startOf(draft, challengesOf(chat), chat.publicKey)?.launch;
  } catch {
    return true;
  }
}

export const ownStarts = (index: ChallengeIndex, own: string): ChallengeThread[] =>
  [...index.threads.values()].filter(({ root }) => stepAuthor(root) === own);

function startOf(
  { plan, priorRoots }: ChallengeDraft,
  index: ChallengeIndex,
  own: string,
): ChallengeThread | undefined {
  return ownStarts(index, own).find(
    ({ root }) =>
      !priorRoots.includes(root.entry.message.id) && sameChallengePacket(root.packet as ChallengeStart, plan),
  );
}
