import type { OpenChat } from '@/chat/open-chat';
import type { ToolEntry } from '@/model/activities/packet-text';
import { useChatPart } from '@/screens/shell/use-chat-part';

export const SAVED = 'Сохранено в чате. Доставка продолжится автоматически.';

/**
 * Whether something that the user has done there couldn't leave yet. The chat says so of its messages, and most steps aren't
 * seen among them.
 */
export function useHeldUp(chat: OpenChat, steps: readonly { entry: ToolEntry }[]): boolean {
  return useChatPart(() =>
    steps.some(({ entry: { message } }) => message.status === 'pending' && !!chat.outgoingError(message.id)),
  );
}
