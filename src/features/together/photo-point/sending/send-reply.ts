import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OpenChat } from '@/chat/open-chat';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { language, t } from '@/core/i18n/language';
import { entryKey, entryRef, type ToolEntry } from '@/model/activities/packet-text';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import { photoPointActionReply, photoPointQuestionReply } from '@/model/activities/photo-point/replies';
import { type PhotoPointAction, photoPointActionWords, quotableText } from '@/model/activities/photo-point/texts';
import { buildPhotoPointIndex, currentPhotoPointTarget } from '@/model/activities/photo-point/threads';
import type { ReplyReference } from '@/model/messages/message-records';
import { photoRights, type QuestionStep } from '../thread/rights';

/** Why nothing was sent: people don't see what they answered any more, or may not answer it. */
export const PHOTO_GONE = 'Фото или этот вопрос больше недоступны.';

/** What somebody says about a photo: at a new point, or about the question that stands at one. */
export type PhotoPointReply = { point: PhotoPoint; text: string } & (
  | { step: 'ask' }
  | { step: QuestionStep; question: ToolEntry }
);

/** Resolves when the answer is stored: from there on it leaves by itself. */
export async function sendPhotoReply(chat: OpenChat, root: ToolEntry, reply: PhotoPointReply): Promise<void> {
  const decision = reply.step in photoPointActionWords && photoPointActionWords[reply.step as PhotoPointAction];
  const text = [decision && t(decision), reply.text.trim()].filter(Boolean).join('\n');
  const replyTo = !chat.closed && !chat.readOnly && quoteFor(chat, root, reply);
  if (!replyTo || !text || text.length > MESSAGE_TEXT_LIMIT) throw new Error(PHOTO_GONE);
  await awaitLocalMessageSave(saved => chat.sendText(text, saved, { replyTo }));
}

/** Nothing when that can't be said any more: the chat itself is asked, for a screen may lag behind it. */
function quoteFor(chat: OpenChat, root: ToolEntry, reply: PhotoPointReply): ReplyReference | undefined {
  const entries = chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
  const index = buildPhotoPointIndex(entries);
  const answered = reply.step === 'ask' ? undefined : reply.question;
  // What was said about a point can be taken back also when its photo is gone: who still agrees there has no other say.
  const target =
    answered && (reply.step === 'withdraw' || reply.step === 'remove')
      ? index.targets.get(entryKey(answered))
      : currentPhotoPointTarget(index, root, reply.point, answered);
  if (!target) return undefined;
  const { thread, point, question } = target;
  const { canAsk, may, agreement } = photoRights(thread, chat.publicKey);
  if (reply.step === 'ask') return canAsk ? photoPointQuestionReply(thread.root, point, language()) : undefined;
  if (!question || !thread.questions.includes(question) || !may[reply.step](question)) return undefined;
  if (reply.step === 'comment') {
    return { ...entryRef(question.entry), text: quotableText(photoPointEntryQuestion(question.entry).text) };
  }
  const withdrawn = reply.step === 'withdraw' ? agreement?.entry.message.id : undefined;
  return photoPointActionReply(thread, question, reply.step, language(), withdrawn);
}
