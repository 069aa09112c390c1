import { createListeners } from '@/basics/listeners';
import { hasSameMembers } from '@/basics/same-members';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import {
  type ChatTargetKey,
  type ComposerDraft,
  composerDrafts,
  type DraftCheckpoint,
} from '@/model/messages/unsent/drafts';
import { appState } from '@/platform/app-state';

const SAVE_AFTER_MS = 350;
const UNREADABLE = 'Не удалось прочитать черновик. Сохранённые данные не удалены.';
const UNSAVED = 'Не удалось сохранить черновик. Текст остаётся в поле ввода.';

let drafts = 0;

/** Every edit makes a version of its own, so that a text typed while another is being sent isn't taken for that one. */
function newDraft(text: string): ComposerDraft {
  drafts += 1;
  const stamp = [Date.now().toString(36), drafts.toString(36), Math.random().toString(36).slice(2)].join('-');
  return { v: 1, text, stamp };
}

type DraftState = { readonly text: string; readonly error: string };

export type ComposerDraftSession = ReturnType<typeof createComposerDraft>;

/** The text in the composer of one chat, from the opening of the chat to its closing. Without an owner it isn't stored. */
export function createComposerDraft(owner: string | undefined, target: ChatTargetKey) {
  const address = owner === undefined ? undefined : { owner, target };
  const listeners = createListeners();
  let value = (address && composerDrafts.peek(address)) ?? newDraft('');
  let shown: DraftState = { text: value.text, error: '' };
  let isOpen = false;
  /** Another profile is open, or the chat was removed: nothing is ever stored again. */
  let isRevoked = false;
  let isEdited = false;
  let isLoaded = false;
  let isDirty = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isCurrent = () => isOpen && !isRevoked;
  const show = (error = shown.error) => {
    const next = { text: isRevoked ? '' : value.text, error: isRevoked ? '' : error };
    if (hasSameMembers(shown, next)) return;
    shown = next;
    listeners.notify();
  };
  const fail = (error: string) => {
    if (isCurrent()) show(error);
  };
  const endWait = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const empty = () => {
    endWait();
    isEdited = true;
    isDirty = false;
    value = newDraft('');
    show();
  };
  const revoke = () => {
    isRevoked = true;
    endWait();
    show();
  };
  const flush = () => {
    endWait();
    if (!address || isRevoked || !isDirty) return;
    const saved = value;
    isDirty = false;
    composerDrafts.save(address, saved).then(
      () => {
        if (isCurrent() && value === saved && shown.error) show('');
      },
      () => {
        // What is in the field by now is stored by itself, and a text that was sent is told of where it stands.
        if (value !== saved) return;
        isDirty = true;
        fail(UNSAVED);
      },
    );
  };
  const write = (text: string) => {
    isEdited = true;
    isDirty = true;
    value = newDraft(text);
    if (address) composerDrafts.remember(address, value);
    show();
    // Whoever types on without a pause has their words stored meanwhile: the page may be closed at any moment.
    timer ??= setTimeout(flush, SAVE_AFTER_MS);
  };
  const takeWords = () => {
    const words = address && isLoaded && isCurrent() ? composerDrafts.takeWords(address, value.text) : [];
    if (!words.length) return;
    write([value.text, ...words].filter(Boolean).join('\n').slice(0, MESSAGE_TEXT_LIMIT));
    // Nothing else holds them any more.
    flush();
  };
  const load = async () => {
    if (!address) return;
    try {
      const stored = await composerDrafts.load(address);
      if (!isCurrent()) return;
      isLoaded = true;
      if (!isEdited) value = composerDrafts.peek(address) ?? stored ?? newDraft('');
      show();
      takeWords();
    } catch {
      fail(UNREADABLE);
    }
  };

  return {
    current: () => shown,
    watch: listeners.add,
    /** The chat is on screen. Gives back the function that ends it, and stores what was typed last. */
    open(): () => void {
      isOpen = true;
      const endings = address
        ? [
            nativeProfile.watch(revoke),
            composerDrafts.watch(address, revoke),
            composerDrafts.watchWords(address, takeWords),
            composerDrafts.watchSent(address, stamp => {
              if (isCurrent() && value.stamp === stamp) empty();
            }),
            appState.watch(state => {
              if (state !== 'active') flush();
            }),
          ]
        : [];
      void load();
      return () => {
        flush();
        isOpen = false;
        for (const end of endings) end();
      };
    },
    read: () => (isCurrent() ? value.text : ''),
    setText(text: string) {
      // Before the stored draft was read even the same text is an edit: it must not be overwritten.
      if (!isCurrent() || (text === value.text && isLoaded)) return;
      write(text);
    },
    /** Names the version that is being sent. */
    checkpoint(): DraftCheckpoint | undefined {
      flush();
      return address && !isRevoked ? { ...address, stamp: value.stamp } : undefined;
    },
    /** The chat has taken the text over: the field is free for the next one. */
    clearAccepted(checkpoint: DraftCheckpoint | undefined, isHeld: () => boolean = () => false) {
      if (!isCurrent() || !checkpoint || checkpoint.stamp !== value.stamp) return;
      composerDrafts.accept(checkpoint, isHeld);
      empty();
    },
    preserveAccepted: (
      checkpoint: DraftCheckpoint | undefined,
      preserve: () => Promise<void>,
      discard: () => Promise<void>,
    ): Promise<void> => (checkpoint ? composerDrafts.preserve(checkpoint, preserve, discard) : preserve()),
    /** The message is in the history. */
    async sent(checkpoint: DraftCheckpoint | undefined): Promise<void> {
      if (checkpoint && !isRevoked) await composerDrafts.sent(checkpoint).catch(() => {});
      // Some may have had no room below it.
      takeWords();
    },
  };
}
