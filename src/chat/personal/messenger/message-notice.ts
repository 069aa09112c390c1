import { type NativeMessageNotice, notifyNativeMessage } from '@/android/push/message-notices';
import type { Messenger } from './messenger';

export const messageNoticeOperations = {
  /** Announces a message where nobody sees it. For one that a push brought, the push waits until that is done. */
  notifyIncomingMessage(this: Messenger, notice: NativeMessageNotice): void {
    const awaited = this.backgroundMessageNotices.get(`${notice.peer}:${notice.id}`);
    const work = notifyNativeMessage(notice, awaited && (() => awaited.current()));
    if (awaited) awaited.work = work;
  },
};
