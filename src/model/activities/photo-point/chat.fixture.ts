/*
 * Builds chats in memory for tests, out of photos, questions, comments and decisions. One list of
 * entries belongs to each chat, and its helpers append to it, so the order of the calls gives the
 * messages their ids and times. The entry that a helper returns is what later calls take as root,
 * question or previous step.
 */
import { idOf } from '@/basics/numbered-ids.fixture';
import { type PhotoPoint, photoPointComparisonCaption, photoPointPhotoCaption } from '@/core/formats/photo-point';
import type { ChatMessage } from '../../messages/message-records';
import { entryRef, type ToolEntry } from '../packet-text';
import { photoPointQuestionReply } from './replies';
import { type PhotoPointAction, photoPointActionQuote } from './texts';

export const [anna, boris, vera] = ['a', 'b', 'c'].map(letter => letter.repeat(64)) as [string, string, string];

/** A chat whose messages come one after the other, unless `options` say another time. */
export function createPhotoChat() {
  // The length of this list is the clock: the third message gets time 3 and the id made from 3.
  const entries: ToolEntry[] = [];
  const say = (author: string, options: Partial<ChatMessage> = {}): ToolEntry => {
    const time = entries.length + 1;
    const id = idOf(time);
    // The options come last and win over the defaults, while the next message is still numbered by
    // the length of the list.
    const message: ChatMessage = { id, from: 'peer', text: 'Вот', status: 'delivered', time, ...options };
    const entry = { author, message };
    entries.push(entry);
    return entry;
  };
  const photo = (author: string, caption?: string, options: Partial<ChatMessage> = {}) => {
    const file = { name: 'photo.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: 'd'.repeat(64) };
    return say(author, { attachment: { ...file, kind: 'image', ...(caption && { caption }) }, ...options });
  };
  return {
    entries,
    say,
    photo,
    /** A photo with its first question at `start`. */
    root: (author: string, topic = '') => photo(author, photoPointPhotoCaption(start, 'Где ключи?', topic)),
    compare: (author: string, root: ToolEntry) => photo(author, photoPointComparisonCaption(entryRef(root))),
    ask: (author: string, root: ToolEntry, point: PhotoPoint, options: Partial<ChatMessage> = {}) =>
      say(author, { text: 'А здесь?', replyTo: photoPointQuestionReply(root, point), ...options }),
    comment: (author: string, question: ToolEntry) =>
      say(author, { replyTo: { ...entryRef(question), text: 'Где ключи?' } }),
    // `previous` must be the member's present agreement when they withdraw or move it, and stay
    // out for a first one: `playThread` refuses a step that names another id.
    decide: (
      author: string,
      action: PhotoPointAction,
      root: ToolEntry,
      question: ToolEntry,
      point: PhotoPoint,
      previous?: ToolEntry,
      options: Partial<ChatMessage> = {},
    ) => {
      const text = photoPointActionQuote(action, point, entryRef(root), 'ru', previous?.message.id);
      return say(author, { replyTo: { ...entryRef(question), text }, ...options });
    },
  };
}

/**
 * Declared below its use, which works because `root` reads it only when called.
 */
export const start: PhotoPoint = { x: 0.25, y: 0.5 };
