import { useSyncExternalStore } from 'react';
import { StyleSheet } from 'react-native';
import { AUDIENCE_CHANGED, GroupAudienceChangedError } from '@/chat/groups/conversation/errors';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { writtenForOthers } from '@/chat/groups/sending/waiting-messages';
import { pendingAttachmentJobs, retryAttachmentJob, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { MessageSendRetry } from '@/screens/chat/notices/send-retry';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { chatUiSize } from '@/ui/kit/text/chat-scale';

/** Films that were picked for others, and are no messages yet. */
const filmsForOthers = (chat: GroupConversation) =>
  pendingAttachmentJobs(chat).filter(({ error }) => error === AUDIENCE_CHANGED);

/**
 * Below the newest message: whether those who are in the group now may have all that was written for others. What waits may be a
 * step that the chat shows nowhere.
 */
export function AudienceQuestion({ chat }: { chat: GroupConversation }) {
  const last = useChatPart(() => writtenForOthers(chat).at(-1)?.id);
  const hasFilms = useSyncExternalStore(watchAttachmentJobs, () => filmsForOthers(chat).length > 0);
  if (last === undefined && !hasFilms) return null;
  const send = async () => {
    for (const film of filmsForOthers(chat)) retryAttachmentJob(film);
    if (last !== undefined) await chat.retry(last);
  };
  return <MessageSendRetry retry={send} error={AUDIENCE_CHANGED} style={styles.question} />;
}

/** For whoever has tried to send a message again: the question says it all. */
export function unlessAsked(failure: unknown): void {
  if (!(failure instanceof GroupAudienceChangedError)) throw failure;
}

const styles = StyleSheet.create({ question: { paddingHorizontal: chatUiSize(10), paddingVertical: chatUiSize(4) } });
