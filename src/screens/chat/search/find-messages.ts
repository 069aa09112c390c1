import { attachmentCaption } from '@/core/formats/attachment';
import { readableText } from '@/model/activities/packet-text';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';

export const CHAT_SEARCH_LIMIT = 160;

/** White space that isn't one blank already: to put a blank in place of each blank takes longer than all the rest. */
const LOOSE_SPACE = /\s{2,}|[^\S ]/g;

/** Few people type the dots of the letter yo. */
export function normalizeChatSearch(text: string): string {
  return text.normalize('NFKC').toLowerCase().replaceAll('\u0451', '\u0435').replace(LOOSE_SPACE, ' ').trim();
}

/** Normalising is slow, and the same messages are searched with every letter. */
const normalized = new WeakMap<AnyMessage, string>();

function searchedText(message: AnyMessage): string {
  let text = normalized.get(message);
  if (text === undefined) {
    const { attachment, sharedContact } = message;
    const caption = attachment && attachmentCaption(attachment);
    const parts = [readableText(message.text), caption, attachment?.name, sharedContact?.name];
    text = normalizeChatSearch(parts.filter(Boolean).join(' '));
    normalized.set(message, text);
  }
  return text;
}

export type SearchMatch = { key: string; time: number };

/** Oldest first. */
export function findChatMessages(messages: readonly AnyMessage[], query: string): SearchMatch[] {
  const wanted = normalizeChatSearch(query.slice(0, CHAT_SEARCH_LIMIT));
  if (!wanted) return [];
  const found = new Map<string, SearchMatch>();
  for (const message of messages) {
    const { deleted, secureFailure, time } = message;
    if (deleted || secureFailure || !searchedText(message).includes(wanted)) continue;
    const key = keyInChat(message);
    if (!found.has(key)) found.set(key, { key, time });
  }
  return [...found.values()].sort((a, b) => a.time - b.time || (a.key < b.key ? -1 : 1));
}
