import { useCallback, useState } from 'react';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';
import type { ChatRowParts } from './chat-rows';

type SendingChat = {
  outgoingSending: (id: string) => boolean;
  outgoingError: (id: string) => string | undefined;
};

/** Tells what the chat says of own messages on their way. It is another function once that changes. */
export function useSendingOf(
  chat: SendingChat | undefined,
  messages: readonly (ChatMessage | GroupMessage)[],
): ChatRowParts<unknown, unknown>['sendingOf'] {
  // That can happen without a change of the messages.
  const sending = messages
    .filter(({ from, status }) => from === 'me' && status === 'pending')
    .map(({ id }) => `${id} ${chat?.outgoingSending(id)} ${chat?.outgoingError(id)}`)
    .join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  return useCallback(
    id => ({ isSending: !!chat?.outgoingSending(id), error: chat?.outgoingError(id) }),
    [chat, sending],
  );
}

/** A failure of the chat; nothing for one that stands under a message which could not leave, or has stood there. */
export function useUntoldFailure(
  failure: string,
  chat: Pick<SendingChat, 'outgoingError'> | undefined,
  messages: readonly (ChatMessage | GroupMessage)[],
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
