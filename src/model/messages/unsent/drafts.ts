import { createListeners } from '@/basics/listeners';
import { isRecord, isTextWithin } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { leaseProfile, type ProfileLease } from '@/core/crypto/profile/profile-lease';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { type KeyValueStore, keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { isPendingTextKey, openUnsent, pendingTextKey, readComposerTextRecovery } from './pending-text';

/** One chat as text: a contact by public key, or a group by id. */
export type ChatTargetKey = `personal:${string}` | `group:${string}`;

/** One version of the text in a composer. Every edit gives it a new stamp. */
export type ComposerDraft = { v: 1; text: string; stamp: string };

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
  /** Words whose own place is gone wait for the composer of the chat, until it takes them. */
  leaveWords(address: DraftAddress, words: string): void;
  takeWords(address: DraftAddress): readonly string[];
  watchWords(address: DraftAddress, left: () => void): () => void;
  /** Deletes the draft and the pending texts of a chat, and fails whatever is under way for it. */
  remove(address: DraftAddress, isDue?: () => boolean): Promise<void>;
};

const TEXT_LIMIT = 4000;
const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

export function composerDraftKey({ owner, target }: DraftAddress): string {
  if (!/^[0-9a-f]{64}$/.test(owner) || !/^(?:personal:[0-9a-f]{64}|group:[0-9a-f]{32,64})$/.test(target)) {
    throw new Error('Неверный адрес черновика.');
  }
  return `roda.composer-draft.v1:${owner}:${target}`;
}

function openComposerDraft(stored: string | null, identity: Identity): ComposerDraft | undefined {
  const text = openUnsent(stored, identity);
  return text === null ? undefined : parseComposerDraft(JSON.parse(text));
}

function parseComposerDraft(draft: unknown): ComposerDraft {
  if (
    !isRecord(draft) ||
    draft.v !== 1 ||
    !isTextWithin(draft.text, 0, TEXT_LIMIT) ||
    !isTextWithin(draft.stamp, 1, 96)
  ) {
    throw new Error('Не удалось прочитать черновик.');
  }
  return { v: 1, text: draft.text, stamp: draft.stamp };
}

/** What the store knows of one chat beside what is stored. */
class ChatState {
  /** Every removal begins a new life of the draft: operations of an earlier one fail. */
  life = 0;
  remembered: ComposerDraft | undefined;
  /** Texts that were accepted for sending, by stamp, each with the question whether the chat still has it. */
  readonly accepted = new Map<string, () => boolean>();
  readonly removed = createListeners();
  readonly sent = createListeners<[stamp: string]>();
  readonly left = createListeners();
  words: string[] = [];

  constructor(readonly key: string) {}

  forget(stamp: string): void {
    this.accepted.delete(stamp);
    if (this.remembered?.stamp === stamp) this.remembered = undefined;
  }

  forgetAll(): void {
    this.accepted.clear();
    this.remembered = undefined;
    this.words = [];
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

  async function dropStored({ key }: ChatState, stamp: string, check: () => Promise<Identity>): Promise<void> {
    const stored = await storage.getItem(key);
    if (openComposerDraft(stored, await check())?.stamp === stamp) await storage.removeItem(key);
  }

  return {
    remember(address, draft) {
      chatAt(address).remembered = draft;
    },

    peek: address => chatAt(address).remembered,

    load: address =>
      run(address, async (chat, check) => {
        const stored = await storage.getItem(chat.key);
        const draft = openComposerDraft(stored, await check());
        if (!draft) return undefined;
        if (chat.accepted.get(draft.stamp)?.()) return undefined;
        chat.accepted.delete(draft.stamp);
        const texts = await storage.getItem(pendingTextKey(chat.key));
        const pending = readComposerTextRecovery(openUnsent(texts, await check()));
        if (!pending.some(entry => entry.stamp === draft.stamp)) return draft;
        // The app ended before the draft was dropped. Left here, it would come back once the message is sent.
        await storage.removeItem(chat.key);
        return undefined;
      }),

    save: (address, draft) =>
      run(address, async ({ key }, check) => {
        const text = encryptLocal(parseComposerDraft(draft), await check(), randomBytes);
        if (draft.text) await storage.setItem(key, text);
        else await storage.removeItem(key);
        try {
          await check();
        } catch (error) {
          if ((await storage.getItem(key)) === text) await storage.removeItem(key);
          throw error;
        }
      }),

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
    leaveWords(address, words) {
      const chat = chatAt(address);
      chat.words.push(words);
      chat.left.notify();
    },
    takeWords: address => chatAt(address).words.splice(0),
    watchWords: (address, left) => chatAt(address).left.add(left),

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
