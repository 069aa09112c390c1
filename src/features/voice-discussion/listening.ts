import { createKeptRecord, type KeptRecord } from '@/basics/use-part';
import { within } from '@/basics/within';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import type { VoiceDiscussionQuestion, VoiceDiscussionThread } from './discussion-index';

/** What is played or read at one moment, one after the other: each question there with its answers. */
export type Insertion = { readonly atMs: number; readonly items: readonly ToolEntry[]; readonly index: number };

type ListeningState = {
  /** The chosen moment of the voice message. */
  readonly atMs: number;
  /** The key of the question that is to be answered. */
  readonly question: string | undefined;
  /** The discussion is heard along with the voice message. */
  readonly withDiscussion: boolean;
  /** Whose voice is played, or was last. */
  readonly clip: ToolEntry;
  readonly insertion: Insertion | undefined;
};

type ClipPlayer = {
  play(clip: ToolEntry, fromMs: number): void;
  pause(): void;
  /** It is heard, or will be as soon as it is loaded. */
  isPlaying(): boolean;
  positionMs(clip: ToolEntry): number;
};

export type Listening = Pick<KeptRecord<ListeningState>, 'current' | 'watch'> & {
  /** Also ends what was to be answered. */
  seek(ms: number): void;
  answer(question: VoiceDiscussionQuestion): void;
  ask(): void;
  choose(withDiscussion: boolean): void;
  toggle(): void;
  play(clip: ToolEntry): void;
  /** From one item of an insertion to the next, and at its end on with the voice message. */
  next(): void;
  /** On with the voice message. */
  skip(): void;
  /** Nothing is heard for now. */
  hush(): void;
  /** The same, and the chosen moment is the one that the voice message has come to. */
  pause(): void;
  /** The same, and the voice message is next. */
  rest(): void;
  /** The player has come so far. */
  progress(ms: number): void;
  /** The player has come to the end. */
  ended(): void;
  /** Messages have come or gone. False when the question that was to be answered is no longer there. */
  follow(): boolean;
};

/** How a voice message is heard with the questions at its moments. `thread` gives them as they are now. */
export function createListening(
  thread: () => VoiceDiscussionThread,
  player: ClipPlayer,
  atMs: number,
  question: string | undefined,
): Listening {
  const record = createKeptRecord<ListeningState>({
    atMs,
    question,
    withDiscussion: false,
    clip: thread().root,
    insertion: undefined,
  });
  /** The keys of questions that were inserted, or lie behind. */
  let heard = new Set<string>();

  const change = (news: Partial<ListeningState>) => {
    record.put({ ...record.current(), ...news });
    record.notify();
  };
  const hearFrom = (ms: number) => {
    heard = new Set(
      thread()
        .questions.filter(each => each.atMs < ms)
        .map(keyOf),
    );
  };
  /** Back at the voice message, and quiet. */
  const rest = (news: Partial<ListeningState> = {}) => {
    player.pause();
    change({ clip: thread().root, insertion: undefined, ...news });
  };
  const play = (clip: ToolEntry, fromMs: number) => {
    change({ clip });
    player.play(clip, fromMs);
  };
  const resume = (fromMs: number) => {
    const { root } = thread();
    // After its end it would begin anew.
    if (fromMs >= root.message.voice!.duration) return rest();
    change({ insertion: undefined });
    play(root, fromMs);
  };
  const show = (insertion: Insertion) => {
    change({ insertion });
    const item = insertion.items[insertion.index]!;
    // A text waits until it was read.
    if (item.message.voice) play(item, 0);
    else player.pause();
  };
  const insertDue = (ms: number): boolean => {
    const due = thread().questions.filter(each => each.atMs <= ms && !heard.has(keyOf(each)));
    const [first] = due;
    if (!first) return false;
    const here = due.filter(each => each.atMs === first.atMs);
    for (const each of here) heard.add(keyOf(each));
    player.pause();
    change({ atMs: first.atMs });
    show({ atMs: first.atMs, items: here.flatMap(({ entry, answers }) => [entry, ...answers]), index: 0 });
    return true;
  };
  const isThere = (clip: ToolEntry) => entriesOf(thread()).some(entry => entryKey(entry) === entryKey(clip));
  const isRoot = (clip: ToolEntry) => entryKey(clip) === entryKey(thread().root);
  /** Where the voice message stands. A player may come further than it says that it is long. */
  const standsAt = () => {
    const { clip, atMs } = record.current();
    return player.isPlaying() && isRoot(clip) ? Math.min(player.positionMs(clip), clip.message.voice!.duration) : atMs;
  };

  const listening: Listening = {
    current: record.current,
    watch: record.watch,
    seek(ms) {
      const { duration } = thread().root.message.voice!;
      const to = within(Math.floor(ms / 1000) * 1000, 0, duration);
      hearFrom(to);
      rest({ atMs: to, question: undefined });
    },
    answer(asked) {
      listening.seek(asked.atMs);
      change({ question: keyOf(asked) });
    },
    ask: () => change({ question: undefined }),
    choose(withDiscussion) {
      if (withDiscussion) hearFrom(standsAt());
      else rest();
      change({ withDiscussion });
    },
    toggle() {
      if (player.isPlaying()) return listening.pause();
      const { insertion, atMs: chosen } = record.current();
      const item = insertion?.items[insertion.index];
      if (!item) play(thread().root, chosen);
      else if (item.message.voice) play(item, player.positionMs(item));
    },
    play: clip => play(clip, 0),
    next() {
      const { insertion } = record.current();
      if (!insertion) return;
      const index = insertion.index + 1;
      if (index < insertion.items.length) show({ ...insertion, index });
      else resume(insertion.atMs);
    },
    skip: () => resume(record.current().insertion?.atMs ?? record.current().atMs),
    hush: player.pause,
    pause() {
      change({ atMs: standsAt() });
      player.pause();
    },
    rest() {
      listening.pause();
      rest();
    },
    progress(ms) {
      const { withDiscussion, clip, insertion } = record.current();
      if (withDiscussion && !insertion && isRoot(clip)) insertDue(ms);
    },
    ended() {
      const { withDiscussion, clip, insertion } = record.current();
      if (insertion) listening.next();
      else if (withDiscussion && isRoot(clip)) insertDue(Number.POSITIVE_INFINITY);
    },
    follow() {
      const { clip, insertion, question: chosen } = record.current();
      if (!isThere(clip) || insertion?.items.some(item => !isThere(item))) rest();
      if (chosen === undefined || thread().questions.some(each => keyOf(each) === chosen)) return true;
      change({ question: undefined });
      return false;
    },
  };
  return listening;
}

const keyOf = ({ entry }: VoiceDiscussionQuestion) => entryKey(entry);

function entriesOf({ root, questions }: VoiceDiscussionThread): ToolEntry[] {
  return [root, ...questions.flatMap(({ entry, answers }) => [entry, ...answers])];
}
