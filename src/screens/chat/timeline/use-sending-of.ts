import { useCallback, useState } from 'react';
import { useGrownList } from '@/basics/grown-list';
import type { OpenChat } from '@/chat/open-chat';
import type { AnyMessage } from '@/model/messages/message-records';
import { useChatPart } from '@/screens/shell/use-chat-part';
import type { ChatRowParts } from './chat-rows';

const leaving = (message: AnyMessage) => (message.from === 'me' && message.status === 'pending' ? message : undefined);

/** Tells what the chat says of own messages on their way. It is another function once that changes. */
export function useSendingOf(
  chat: OpenChat | undefined,
  messages: readonly AnyMessage[],
): ChatRowParts<unknown, unknown>['sendingOf'] {
  const waiting = useGrownList(messages, leaving);
  const sending = useChatPart(() =>
    waiting.map(({ id }) => `${id} ${chat?.outgoingSending(id)} ${chat?.outgoingError(id)}`).join(),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a sending may begin or fail without a change of the messages
  return useCallback(
    id => ({ isSending: !!chat?.outgoingSending(id), error: chat?.outgoingError(id) }),
    [chat, sending],
  );
}

/** A failure of the chat; nothing for one that stands under a message which could not leave, or has stood there. */
export function useUntoldFailure(
  failure: string,
  chat: Pick<OpenChat, 'outgoingError'> | undefined,
  messages: readonly AnyMessage[],
): string {
  const [told, setTold] = useState('');
  if (!failure) {
    if (told) setTold('');
    return '';
  }
  if (failure === told) return '';
  const isTold = messages.some(
    ({ from, status, id }) => from === 'me' && status === 'pending' && chat?.outgoingError(id) === failure,
  );
  if (isTold) setTold(failure);
  return isTold ? '' : failure;
}
