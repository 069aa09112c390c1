import { compareTexts } from '@/basics/text-order';
import {
  parseVoiceDiscussionQuote,
  type VoiceDiscussionQuote,
  voiceDiscussionQuote,
} from '@/core/formats/voice-discussion.words';
import type { Language } from '@/core/i18n/language';
import { entryKey, entryRef, isMessageRef, refKey, type ToolEntry } from '@/model/activities/packet-text';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { AnyMessage, ReplyReference } from '@/model/messages/message-records';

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

/** The discussions of a chat as it is now. Another object once one of them may have changed. */
export type VoiceDiscussionIndex = {
  /** By the key of the voice message. */
  thread(root: string): VoiceDiscussionThread | undefined;
  target(entry: ToolEntry): VoiceDiscussionTarget | undefined;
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
 * What finds the discussions of a chat, which may be long: it looks only at messages that are new or have changed, and reads a
 * discussion when somebody asks for it. An entry must stay the same object as long as its message does.
 */
export function createVoiceDiscussions(): (entries: readonly ToolEntry[]) => VoiceDiscussionIndex {
  /** Whatever may take part: by its own key, and by that of the message it answers. */
  const byKey: Groups = new Map();
  const replies: Groups = new Map();
  let before: readonly ToolEntry[] = [];
  let index = readIndex(byKey, replies);
  return entries => {
    const gone = changedMessages(entries, before).filter(mayTakePart);
    const come = changedMessages(before, entries).filter(mayTakePart);
    before = entries;
    if (!gone.length && !come.length) return index;
    for (const entry of gone) {
      removeFrom(byKey, entryKey(entry), entry);
      removeFrom(replies, quotedKey(entry), entry);
    }
    for (const entry of come) {
      addTo(byKey, entryKey(entry), entry);
      if (entry.message.replyTo) addTo(replies, quotedKey(entry), entry);
    }
    index = readIndex(byKey, replies);
    return index;
  };
}

type Groups = Map<string, ToolEntry[]>;

const mayTakePart = ({ message }: ToolEntry) => message.voice !== undefined || message.replyTo !== undefined;

function addTo(groups: Groups, key: string, entry: ToolEntry): void {
  const group = groups.get(key);
  if (group) group.push(entry);
  else groups.set(key, [entry]);
}

function removeFrom(groups: Groups, key: string, entry: ToolEntry): void {
  const left = groups.get(key)?.filter(each => each !== entry);
  if (left?.length) groups.set(key, left);
  else groups.delete(key);
}

function readIndex(byKey: Groups, replies: Groups): VoiceDiscussionIndex {
  const read = new Map<string, VoiceDiscussionThread>();
  /** What stands twice takes no part. */
  const find = (key: string) => {
    const [entry, another] = byKey.get(key) ?? [];
    return entry && !another && isUsable(entry) ? entry : undefined;
  };
  const repliesTo = (entry: ToolEntry) =>
    (replies.get(entryKey(entry)) ?? []).filter(each => each !== entry && find(entryKey(each)));
  const threadOf = (root: ToolEntry | undefined): VoiceDiscussionThread | undefined => {
    if (!root?.message.voice || quoteOf(root)) return undefined;
    const quoted = find(quotedKey(root));
    // Whatever answers a question belongs to that one.
    if (quoted && isQuestion(quoted)) return undefined;
    const key = entryKey(root);
    const thread = read.get(key) ?? { root, questions: questionsTo(root, repliesTo) };
    read.set(key, thread);
    return thread;
  };
  return {
    thread: key => threadOf(find(key)),
    target(named) {
      const entry = find(entryKey(named));
      if (!entry) return undefined;
      const own = threadOf(entry);
      if (own) return { thread: own };
      const asked = isQuestion(entry) ? entry : find(quotedKey(entry));
      const thread = asked && isQuestion(asked) ? threadOf(find(quotedKey(asked))) : undefined;
      const question = thread?.questions.find(each => each.entry === asked);
      if (!thread || !question || (entry !== asked && !question.answers.includes(entry))) return undefined;
      return { thread, question };
    },
  };
}

/** In the order of their moments, with their answers in that of their times. */
function questionsTo(root: ToolEntry, repliesTo: (entry: ToolEntry) => ToolEntry[]): VoiceDiscussionQuestion[] {
  const questions = repliesTo(root).flatMap((entry): VoiceDiscussionQuestion[] => {
    const { kind, atMs = 0 } = quoteOf(entry) ?? {};
    if (kind !== 'question' || !isWithin(root, atMs)) return [];
    // Any answer to a question counts, whatever it quotes.
    const answers = repliesTo(entry).filter(answer => {
      const quote = quoteOf(answer);
      return !quote || (quote.kind === 'answer' && quote.atMs === atMs);
    });
    return [{ entry, atMs, answers: answers.sort(compareEntries) }];
  });
  return questions.sort((one, other) => one.atMs - other.atMs || compareEntries(one.entry, other.entry));
}

const isQuestion = (entry: ToolEntry) => quoteOf(entry)?.kind === 'question';

/** What a message for this moment must quote; nothing once the voice message or the question has gone. */
export function voiceDiscussionReply(
  index: VoiceDiscussionIndex,
  { root, atMs, question }: VoiceDiscussionMoment,
  language: Language,
): ReplyReference | undefined {
  const thread = index.thread(entryKey(root));
  if (!thread || !isWithin(thread.root, atMs)) return undefined;
  if (question) {
    const asked = thread.questions.find(({ entry }) => entryKey(entry) === entryKey(question));
    if (asked?.atMs !== atMs) return undefined;
  }
  const text = voiceDiscussionQuote({ kind: question ? 'answer' : 'question', atMs }, language);
  return { ...entryRef(question ?? root), text };
}

function isWithin({ message }: ToolEntry, atMs: number): boolean {
  return Number.isInteger(atMs / 1000) && atMs >= 0 && atMs <= message.voice!.duration;
}

function isUsable(entry: ToolEntry): boolean {
  const { message } = entry;
  if (!isMessageRef(entryRef(entry)) || OTHER_CONTENT.some(part => message[part as 'deleted'])) return false;
  return !!message.voice || message.text.trim() !== '';
}

/** What was read of each reply: a chat asks for all of them whenever a message comes. */
const knownQuotes = new WeakMap<ReplyReference, { quote: VoiceDiscussionQuote | undefined }>();

function quoteOf({ message: { replyTo } }: ToolEntry): VoiceDiscussionQuote | undefined {
  if (!replyTo) return undefined;
  let known = knownQuotes.get(replyTo);
  if (!known) {
    known = { quote: parseVoiceDiscussionQuote(replyTo.text) };
    knownQuotes.set(replyTo, known);
  }
  return known.quote;
}

/** The empty text for a message that answers none. */
function quotedKey({ message: { replyTo } }: ToolEntry): string {
  return replyTo ? refKey(replyTo) : '';
}

function compareEntries(one: ToolEntry, other: ToolEntry): number {
  return one.message.time - other.message.time || compareTexts(entryKey(one), entryKey(other));
}
