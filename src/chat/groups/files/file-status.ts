import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { assertPendingAccess } from './file-checks';
import { placeOf } from './server-parts';

/** Whether the server has the whole file, and with `includeParts` which parts it has. */
export type GroupFileStatus = { ready: boolean; uploaded?: readonly number[] };

export async function pendingFileStatus(
  chat: GroupCore,
  message: GroupMessage,
  includeParts: boolean,
  signal?: AbortSignal,
): Promise<GroupFileStatus> {
  assertPendingAccess(chat, message, signal);
  const query = new URLSearchParams({ ...placeOf(chat, message), ...(includeParts && { includeParts: '1' }) });
  const path = `/api/groups/history/files/status?${query}`;
  const status = await chat.hub.api.groupRequest(path, undefined, signal);
  assertPendingAccess(chat, message, signal);
  if (!isRecord(status) || typeof status.ready !== 'boolean') throw wrongReply();
  return status as GroupFileStatus;
}
