/*
 * Fits the general file actions to one group conversation: it supplies the loading of bytes, the
 * deletion of local copies and a scope that ends the work. The scope's check covers both its own
 * state and that of the hub, so an action that outlives either is stopped at its next check.
 */
import { useEffect, useMemo } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { decodeBase64 } from '@/core/crypto/codecs';
import { dropMediaResources } from '@/core/storage/cache/media-resources';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { useFileActions } from '@/screens/actions/files/file-actions';
import { createFileScope } from '@/screens/actions/files/file-scope';

/** What is done with the files of a group. */
export function useGroupFileActions(
  chat: GroupConversation,
  onLocate: (message: GroupMessage) => void,
  onForward: (messages: readonly GroupMessage[]) => void,
) {
  const scope = useMemo(() => {
    const own = createFileScope();
    const check = () => {
      own.check();
      chat.hub.assertOpen();
    };
    return { ...own, check };
  }, [chat]);
  // What open returns serves as the effect's cleanup, run when the conversation changes or the
  // component unmounts.
  useEffect(() => scope.open(), [scope]);
  return useFileActions<GroupMessage>({
    scope,
    messages: chat.messages,
    removed: chat.removedMediaKeys,
    media: chat,
    load: message => loadGroupFile(chat, message),
    async remove(files) {
      try {
        await chat.removedFiles.removeLocalMedia(files);
        scope.check();
      } finally {
        // After a failure some of them may have gone all the same.
        const gone = files.filter(file => chat.removedMediaKeys.has(groupMessageKey(file)));
        // With three files chosen and two deleted before an error, the cached resources of those
        // two are dropped, and the error still reaches the caller.
        if (!scope.isClosed() && gone.length) {
          scope.drop();
          dropMediaResources(chat, gone);
        }
      }
    },
    onLocate,
    onForward,
  });
}

/**
 * A message without an attachment is taken for a voice message, whose base64 is decoded so that
 * both kinds give a type and bytes.
 */
async function loadGroupFile(chat: GroupConversation, message: GroupMessage) {
  if (message.attachment) {
    const { meta, bytes } = await chat.attachmentData(message);
    return { mime: meta.mime, bytes };
  }
  const { mime, base64 } = await chat.voiceData(message);
  return { mime, bytes: decodeBase64(base64) };
}
