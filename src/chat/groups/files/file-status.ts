import type { Called } from '@/basics/class-operations';
import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { placeOf } from './server-parts';

/** Whether the server has the whole file, and with `includeParts` which parts it has. */
export type GroupFileStatus = { ready: boolean; uploaded?: readonly number[] };

type AskingChat = Called<GroupConversation, 'hub' | 'summary' | 'epoch' | 'assertPendingAccess'>;

export async function askFileStatus(
  chat: AskingChat,
  message: GroupMessage,
  includeParts: boolean,
  signal?: AbortSignal,
): Promise<GroupFileStatus> {
  chat.assertPendingAccess(message, signal);
  const query = new URLSearchParams({ ...placeOf(chat, message), ...(includeParts && { includeParts: '1' }) });
  const path = `/api/groups/history/files/status?${query}`;
  const status = await chat.hub.api.groupRequest(path, undefined, signal);
  chat.assertPendingAccess(message, signal);
  if (!isRecord(status) || typeof status.ready !== 'boolean') throw wrongReply();
  return status as GroupFileStatus;
}
