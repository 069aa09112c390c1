import { compareTexts } from '@/basics/text-order';
import type { Language } from '@/core/i18n/language';
import { findById, messageKey } from '@/model/activities/chat-steps';
import {
  entryKey,
  entryRef,
  isMessageRef,
  refKey,
  separateRepeated,
  type ToolEntry,
} from '@/model/activities/packet-text';
import type { AnyMessage, ReplyReference } from '@/model/messages/message-records';
import { parseVoiceDiscussionQuote, type VoiceDiscussionQuote, voiceDiscussionQuote } from './quotes.words';

/**
 * People ask about a moment of a voice message, and answer. Nothing but ordinary replies travels: what they quote says to
 * which moment they belong, and every phone finds the discussion among the messages.
 */
export type VoiceDiscussionThread = {
  /** The voice message. */
  readonly root: ToolEntry;
  /** In the order of their moments. */
  readonly questions: VoiceDiscussionQuestion[];
};

export type VoiceDiscussionQuestion = {
  readonly entry: ToolEntry;
  readonly atMs: number;
  readonly answers: ToolEntry[];
};

/** Where a message belongs. */
type VoiceDiscussionTarget = {
  readonly thread: VoiceDiscussionThread;
  readonly question?: VoiceDiscussionQuestion;
};

/** Both by the key of the message. */
type VoiceDiscussionIndex = {
  readonly threads: ReadonlyMap<string, VoiceDiscussionThread>;
  readonly targets: ReadonlyMap<string, VoiceDiscussionTarget>;
};

/** Where somebody asks, or which question they answer. */
export type VoiceDiscussionMoment = {
  readonly root: ToolEntry;
  readonly atMs: number;
  readonly question?: ToolEntry | undefined;
};

const OTHER_CONTENT = [
  'deleted',
  'forwarded',
  'attachment',
  'location',
  'sharedContact',
  'statusStory',
  'profileCover',
  'frame',
] as const satisfies readonly (keyof AnyMessage)[];

/**
 * What finds the discussions of a chat. As long as none of them has changed it gives back the same index: most messages of a
 * long chat have no part in any.
 */
export function createVoiceDiscussions(): (entries: readonly ToolEntry[]) => VoiceDiscussionIndex {
  let known: { candidates: readonly ToolEntry[]; index: VoiceDiscussionIndex } | undefined;
  return entries => {
    const candidates = findCandidates(entries);
    if (!known || !isSameTalk(known.candidates, candidates)) known = { candidates, index: buildIndex(candidates) };
    return known.index;
  };
}

function isSameTalk(one: readonly ToolEntry[], other: readonly ToolEntry[]): boolean {
  return (
    one.length === other.length &&
    one.every(({ message, author }, place) => message === other[place]!.message && author === other[place]!.author)
  );
}

function buildIndex(candidates: readonly ToolEntry[]): VoiceDiscussionIndex {
  const usable = separateRepeated(candidates).single.filter(isUsable);
  const quotes = new Map(usable.map(entry => [entry, quoteOf(entry)]));
  const asked = new Map<string, VoiceDiscussionQuestion>();
  for (const [entry, quote] of quotes) {
    if (quote?.kind === 'question') asked.set(entryKey(entry), { entry, atMs: quote.atMs, answers: [] });
  }

  const threads = new Map<string, VoiceDiscussionThread>();
  const targets = new Map<string, VoiceDiscussionTarget>();
  for (const [root, quote] of quotes) {
    if (!root.message.voice || quote || asked.has(quotedKey(root))) continue;
    const thread = { root, questions: [] };
    threads.set(entryKey(root), thread);
    targets.set(entryKey(root), { thread });
  }
  for (const [key, question] of asked) {
    const thread = threads.get(quotedKey(question.entry));
    if (!thread || !isWithin(thread, question.atMs)) continue;
    thread.questions.push(question);
    targets.set(key, { thread, question });
  }
  for (const [entry, quote] of quotes) {
    if (quote?.kind === 'question') continue;
    const target = targets.get(quotedKey(entry));
    const { question } = target ?? {};
    if (!question || quotedKey(entry) !== entryKey(question.entry) || (quote && quote.atMs !== question.atMs)) continue;
    question.answers.push(entry);
    targets.set(entryKey(entry), target!);
  }
  for (const { questions } of threads.values()) {
    questions.sort((one, other) => one.atMs - other.atMs || compareEntries(one.entry, other.entry));
    for (const { answers } of questions) answers.sort(compareEntries);
  }
  return { threads, targets };
}

/** What may take part. Nearly all messages of a long chat don't, and cost next to nothing. */
function findCandidates(entries: readonly ToolEntry[]): ToolEntry[] {
  const ids = new Set<string>();
  const asked = new Set<string>();
  for (const entry of entries) {
    const { id, voice, replyTo } = entry.message;
    const quote = replyTo && quoteOf(entry);
    if (voice || quote) ids.add(id);
    if (quote?.kind === 'question') asked.add(id);
  }
  // Any answer to a question counts, whatever it quotes.
  if (asked.size) for (const { message } of entries) if (asked.has(message.replyTo?.id ?? '')) ids.add(message.id);
  return findById(entries, ids);
}

/** What a message for this moment must quote; nothing once the voice message or the question has gone. */
export function voiceDiscussionReply(
  { threads, targets }: VoiceDiscussionIndex,
  { root, atMs, question }: VoiceDiscussionMoment,
  language: Language,
): ReplyReference | undefined {
  const thread = threads.get(messageKey(root));
  if (!thread || !isWithin(thread, atMs)) return undefined;
  if (question) {
    const asked = targets.get(entryKey(question))?.question;
    if (!asked || !thread.questions.includes(asked) || entryKey(asked.entry) !== entryKey(question)) return undefined;
    if (asked.atMs !== atMs) return undefined;
  }
  const text = voiceDiscussionQuote({ kind: question ? 'answer' : 'question', atMs }, language);
  return { ...entryRef(question ?? root), text };
}

function isWithin({ root }: VoiceDiscussionThread, atMs: number): boolean {
  return Number.isInteger(atMs / 1000) && atMs >= 0 && atMs <= root.message.voice!.duration;
}

function isUsable(entry: ToolEntry): boolean {
  const { message } = entry;
  if (!isMessageRef(entryRef(entry)) || OTHER_CONTENT.some(part => message[part as 'deleted'])) return false;
  return !!message.voice || message.text.trim() !== '';
}

function quoteOf({ message }: ToolEntry): VoiceDiscussionQuote | undefined {
  return parseVoiceDiscussionQuote(message.replyTo?.text);
}

/** The empty text for a message that answers none. */
function quotedKey({ message: { replyTo } }: ToolEntry): string {
  return replyTo ? refKey(replyTo) : '';
}

function compareEntries(one: ToolEntry, other: ToolEntry): number {
  return one.message.time - other.message.time || compareTexts(entryKey(one), entryKey(other));
}
