import { createListeners } from '@/basics/listeners';
import { isRecord, isTextWithin } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { leaseProfile, type ProfileLease } from '@/core/crypto/profile/profile-lease';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { type KeyValueStore, keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { parseMessageOptions } from '../message-options';
import type { ReplyReference } from '../message-records';
import { isPendingTextKey, openUnsent, pendingTextKey, readComposerTextRecovery } from './pending-text';
import { WaitingWords, type Words } from './waiting-words';

/** One chat as text: a contact by public key, or a group by id. */
export type ChatTargetKey = `personal:${string}` | `group:${string}`;

/** One version of the text in a composer. Every edit gives it a new stamp. */
export type ComposerDraft = { v: 1; text: string; stamp: string };

/** All that a chat has unsent, as one record: what comes to be beside the text is never there twice, or without it. */
type StoredDraft = ComposerDraft & {
  /** What the text answers. */
  replyTo?: ReplyReference | undefined;
  /** What was written beside the chat, and waits for the composer. */
  words?: readonly string[];
};

export type DraftAddress = { owner: string; target: ChatTargetKey };

/** The version of a draft that is being sent. */
export type DraftCheckpoint = DraftAddress & { stamp: string };

export type ComposerDraftStore = {
  /** The newest draft of a chat, kept in memory until it is sent or the profile changes. */
  remember(address: DraftAddress, draft: ComposerDraft): void;
  peek(address: DraftAddress): ComposerDraft | undefined;
  /** Nothing for a text that is on its way to become a message. */
  load(address: DraftAddress): Promise<ComposerDraft | undefined>;
  /** An empty text removes the draft. */
  save(address: DraftAddress, draft: ComposerDraft): Promise<void>;
  /** The history holds the message: its draft goes, and all who show this version are told. */
  sent(checkpoint: DraftCheckpoint): Promise<void>;
  /** Keeps the draft from being loaded for as long as `isHeld` says that the chat has it as a pending message. */
  accept(checkpoint: DraftCheckpoint, isHeld: () => boolean): void;
  /** Lets `write` record the pending message, then drops the draft. `undo` takes the record back when the profile changed. */
  preserve(checkpoint: DraftCheckpoint, write: () => Promise<void>, undo: () => Promise<void>): Promise<void>;
  /** The profile changed: texts of the former one are forgotten. What is stored stays. */
  revokeAccepted(): void;
  watch(address: DraftAddress, removed: () => void): () => void;
  watchSent(address: DraftAddress, sent: (stamp: string) => void): () => void;
  /** What the user is answering. It belongs to the text: both are stored together, and go together. */
  reply(address: DraftAddress): ReplyReference | undefined;
  answer(address: DraftAddress, message: ReplyReference | undefined): void;
  watchReply(address: DraftAddress, changed: () => void): () => void;
  /** Words whose own place is gone wait for the composer of the chat, until it takes them. */
  leaveWords(address: DraftAddress, words: string): void;
  /**
   * For words that still have their place: only the next run of the app would find them waiting, until the function given
   * back is called.
   */
  holdWords(address: DraftAddress, words: string): () => void;
  /** With the `text` of a composer only those that have room below it: the others wait on. */
  takeWords(address: DraftAddress, text?: string): readonly string[];
  watchWords(address: DraftAddress, left: () => void): () => void;
  /** Deletes the draft and the pending texts of a chat, and fails whatever is under way for it. */
  remove(address: DraftAddress, isDue?: () => boolean): Promise<void>;
};

/** Stands beside words that wait alone. */
const NO_TEXT: ComposerDraft = { v: 1, text: '', stamp: 'none' };
const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

export function composerDraftKey({ owner, target }: DraftAddress): string {
  if (!/^[0-9a-f]{64}$/.test(owner) || !/^(?:personal:[0-9a-f]{64}|group:[0-9a-f]{32,64})$/.test(target)) {
    throw new Error('Неверный адрес черновика.');
  }
  return `roda.composer-draft.v1:${owner}:${target}`;
}

function openComposerDraft(stored: string | null, identity: Identity): StoredDraft | undefined {
  const text = openUnsent(stored, identity);
  return text === null ? undefined : parseComposerDraft(JSON.parse(text));
}

function parseComposerDraft(draft: unknown): StoredDraft {
  if (
    !isRecord(draft) ||
    draft.v !== 1 ||
    !isTextWithin(draft.text, 0, MESSAGE_TEXT_LIMIT) ||
    !isTextWithin(draft.stamp, 1, 96) ||
    !(draft.words === undefined || isTextList(draft.words))
  ) {
    throw new Error('Не удалось прочитать черновик.');
  }
  const { text, stamp, replyTo, words } = draft;
  return { v: 1, text, stamp, ...parseMessageOptions({ replyTo }), ...(words?.length && { words }) };
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(text => typeof text === 'string');

/** What the store knows of one chat beside what is stored. */
class ChatState {
  /** Every removal begins a new life of the draft: operations of an earlier one fail. */
  life = 0;
  remembered: ComposerDraft | undefined;
  /** Texts that were accepted for sending, by stamp, each with the question whether the chat still has it. */
  readonly accepted = new Map<string, () => boolean>();
  readonly removed = createListeners();
  readonly sent = createListeners<[stamp: string]>();
  readonly answered = createListeners();
  reply: ReplyReference | undefined;
  readonly words = new WaitingWords();

  constructor(readonly key: string) {}

  forget(stamp: string): void {
    this.accepted.delete(stamp);
    if (this.remembered?.stamp === stamp) this.remembered = undefined;
  }

  forgetAll(): void {
    this.accepted.clear();
    this.remembered = undefined;
    this.reply = undefined;
    this.words.forgetAll();
  }
}

/**
 * Drafts of all chats. Operations of one chat run in turn; a wrong address fails at once. One that was begun under another
 * profile fails, and takes back what it wrote.
 */
export function createComposerDraftStore(
  storage: Pick<KeyValueStore, 'getItem' | 'setItem' | 'removeItem'>,
  lease: () => Pick<ProfileLease, 'identity'> = () => leaseProfile(PROFILE_CHANGED),
): ComposerDraftStore {
  const chats = new Map<string, ChatState>();
  const queue = createSerialQueue();

  function chatAt(address: DraftAddress): ChatState {
    const key = composerDraftKey(address);
    const chat = chats.get(key) ?? new ChatState(key);
    chats.set(key, chat);
    return chat;
  }

  /**
   * `work` gets a check to run after every wait, which fails once the draft was removed or the profile changed, and else gives
   * the profile.
   */
  function run<Result>(
    address: DraftAddress,
    work: (chat: ChatState, check: () => Promise<Identity>) => Promise<Result>,
  ): Promise<Result> {
    const chat = chatAt(address);
    const { life } = chat;
    const profile = lease();
    const check = async () => {
      const identity = await profile.identity();
      if (chat.life !== life || identity.publicKey !== address.owner) throw new Error(PROFILE_CHANGED);
      return identity;
    };
    return queue.run(chat.key, async () => {
      await check();
      return work(chat, check);
    });
  }

  async function read(chat: ChatState, check: () => Promise<Identity>): Promise<StoredDraft | undefined> {
    const stored = await storage.getItem(chat.key);
    const draft = openComposerDraft(stored, await check());
    chat.words.addStored(draft?.words ?? []);
    return draft;
  }

  /** Stores a draft with the words that wait now, but those that it has taken. Without a text and such words nothing is left. */
  async function write(
    chat: ChatState,
    draft: StoredDraft,
    check: () => Promise<Identity>,
    taken: Words = [],
  ): Promise<void> {
    const { key } = chat;
    const identity = await check();
    const whole = parseComposerDraft({ ...draft, words: chat.words.toStore(taken) });
    const text = encryptLocal(whole, identity, randomBytes);
    if (whole.text || whole.words) await storage.setItem(key, text);
    else await storage.removeItem(key);
    try {
      await check();
    } catch (error) {
      if ((await storage.getItem(key)) === text) await storage.removeItem(key);
      throw error;
    }
  }

  async function dropStored(chat: ChatState, stamp: string, check: () => Promise<Identity>): Promise<void> {
    if ((await read(chat, check))?.stamp === stamp) await write(chat, NO_TEXT, check);
  }

  /** Stores what stands beside the text anew. What can't be stored is still in memory. */
  function storeAround(address: DraftAddress, change = (draft: StoredDraft) => draft): void {
    run(address, async (chat, check) => {
      const draft = await read(chat, check);
      if (draft || chat.words.toStore().length) await write(chat, change(draft ?? NO_TEXT), check);
    }).catch(() => {});
  }

  return {
    remember(address, draft) {
      chatAt(address).remembered = draft;
    },

    peek: address => chatAt(address).remembered,

    load: address =>
      run(address, async (chat, check) => {
        const draft = await read(chat, check);
        if (!draft?.text) return undefined;
        if (chat.accepted.get(draft.stamp)?.()) return undefined;
        chat.accepted.delete(draft.stamp);
        const texts = await storage.getItem(pendingTextKey(chat.key));
        const pending = readComposerTextRecovery(openUnsent(texts, await check()));
        if (pending.some(entry => entry.stamp === draft.stamp)) {
          // The app ended before the draft was dropped. Left here, it would come back once the message is sent.
          await write(chat, NO_TEXT, check);
          return undefined;
        }
        const { replyTo, text, stamp } = draft;
        if (replyTo && !chat.reply) {
          chat.reply = replyTo;
          chat.answered.notify();
        }
        return { v: 1, text, stamp };
      }),

    save(address, draft) {
      const taken = chatAt(address).words.takenNow();
      return run(address, async (chat, check) => {
        // A damaged record gives way to what is typed now.
        if (!chat.words.hasStored) await read(chat, check).catch(() => {});
        await write(chat, { ...draft, replyTo: chat.reply }, check, taken);
        chat.words.settle(taken);
      });
    },

    sent: checkpoint =>
      run(checkpoint, async (chat, check) => {
        await dropStored(chat, checkpoint.stamp, check);
        await check();
        chat.forget(checkpoint.stamp);
        chat.sent.notify(checkpoint.stamp);
      }),

    accept(checkpoint, isHeld) {
      const chat = chatAt(checkpoint);
      chat.forget(checkpoint.stamp);
      for (const [stamp, isOtherHeld] of chat.accepted) if (!isOtherHeld()) chat.accepted.delete(stamp);
      chat.accepted.set(checkpoint.stamp, isHeld);
    },

    preserve: (checkpoint, write, undo) =>
      run(checkpoint, async (chat, check) => {
        await write();
        try {
          await check();
        } catch (error) {
          await undo();
          throw error;
        }
        chat.forget(checkpoint.stamp);
        // The pending record names this stamp, so a draft that stays is not loaded: the message must not fail for it.
        await dropStored(chat, checkpoint.stamp, check).catch(() => {});
      }),

    revokeAccepted() {
      for (const chat of chats.values()) chat.forgetAll();
    },

    watch: (address, removed) => chatAt(address).removed.add(removed),
    watchSent: (address, sent) => chatAt(address).sent.add(sent),
    reply: address => chatAt(address).reply,
    answer(address, message) {
      const chat = chatAt(address);
      chat.reply = message;
      chat.answered.notify();
      // A text that is being sent keeps its own: it may come back.
      storeAround(address, draft => (chat.accepted.has(draft.stamp) ? draft : { ...draft, replyTo: chat.reply }));
    },
    watchReply: (address, changed) => chatAt(address).answered.add(changed),
    leaveWords(address, words) {
      if (chatAt(address).words.leave(words)) storeAround(address);
    },
    holdWords(address, words) {
      const letGo = chatAt(address).words.hold(words);
      storeAround(address);
      return () => {
        if (letGo()) storeAround(address);
      };
    },
    takeWords: (address, text) => chatAt(address).words.take(text),
    watchWords: (address, left) => chatAt(address).words.watch(left),

    remove(address, isDue = () => true) {
      if (!isDue()) return Promise.resolve();
      const chat = chatAt(address);
      const life = ++chat.life;
      chat.forgetAll();
      chat.removed.notify();
      return queue.run(chat.key, async () => {
        for (const key of [chat.key, pendingTextKey(chat.key)]) {
          if (chat.life !== life) throw new Error(PROFILE_CHANGED);
          if (isDue()) await storage.removeItem(key);
        }
      });
    },
  };
}

export const composerDrafts = createComposerDraftStore({
  getItem: key => keyValueStore.getItem(key),
  setItem: (key, text) => keyValueStore.setItem(key, text),
  // The chat changes its pending texts in its own order of writes. Removed beside it, they could be written back.
  removeItem: key =>
    isPendingTextKey(key) ? socialLetterStorage.change(key, () => null) : keyValueStore.removeItem(key),
});

nativeProfile.watch(() => composerDrafts.revokeAccepted());

/** For the removal of a chat with everything in it. */
export function removeComposerDraft(owner: string, target: ChatTargetKey, isDue?: () => boolean): Promise<void> {
  return composerDrafts.remove({ owner, target }, isDue);
}
