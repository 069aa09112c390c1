import { StyleSheet } from 'react-native';
import { AUDIENCE_CHANGED, GroupAudienceChangedError } from '@/chat/groups/conversation/errors';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { writtenForOthers } from '@/chat/groups/sending/waiting-messages';
import { MessageSendRetry } from '@/screens/chat/notices/send-retry';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { chatUiSize } from '@/ui/kit/text/chat-scale';

/**
 * Below the newest message: whether those who are in the group now may have all that was written for others. What waits may be a
 * step that the chat shows nowhere.
 */
export function AudienceQuestion({ chat }: { chat: GroupConversation }) {
  const last = useChatPart(() => writtenForOthers(chat).at(-1)?.id);
  if (last === undefined) return null;
  return <MessageSendRetry retry={() => chat.retry(last)} error={AUDIENCE_CHANGED} style={styles.question} />;
}

/** For whoever has tried to send a message again: the question says it all. */
export function unlessAsked(failure: unknown): void {
  if (!(failure instanceof GroupAudienceChangedError)) throw failure;
}

const styles = StyleSheet.create({ question: { paddingHorizontal: chatUiSize(10), paddingVertical: chatUiSize(4) } });
