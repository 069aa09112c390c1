import { useState } from 'react';
import { attachmentLabel } from '@/core/formats/attachment';
import {
  type ChatMessage,
  type GroupMessage,
  REPLY_TEXT_LIMIT,
  type ReplyReference,
} from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';

/** How a reply names what it answers. */
export function replyReference(message: ChatMessage | GroupMessage, author: string): ReplyReference {
  const { id, text, attachment } = message;
  const quoted = text.trim() || (attachment ? attachmentLabel(attachment) : '…');
  const mediaKind = attachment?.kind;
  const thumbnail = attachment?.delivery?.preview;
  return {
    id,
    author,
    text: quoted.slice(0, REPLY_TEXT_LIMIT),
    ...(thumbnail && (mediaKind === 'image' || mediaKind === 'video') && { thumbnail, mediaKind }),
  };
}

/** The message that the user is answering in an open chat. It isn't kept over a restart. */
export function useReplyDraft() {
  const [reply, setReply] = useState<ReplyReference>();
  return {
    reply,
    setReply,
    selectReply: useSteadyHandler((message: ChatMessage | GroupMessage, author: string) =>
      setReply(replyReference(message, author)),
    ),
    replyForSend: useSteadyHandler(async () => reply),
    /** After a send: a reply chosen since stays. */
    clearSavedReply: useSteadyHandler((sent: ReplyReference | undefined) =>
      setReply(current => (current === sent ? undefined : current)),
    ),
  };
}
