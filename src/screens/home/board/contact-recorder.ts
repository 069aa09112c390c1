/*
 * Keeps the voice recordings of the board. Each hold gets a recording control of its own, so a new
 * one can begin while earlier ones are still being sent, but only one at a time can be starting or
 * listening. `useBoardRecorder` makes the recorder, the context hands it down, and
 * `useContactRecording` reads one contact's state from it. All controls report to one set of
 * listeners.
 */
import { createContext, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OutgoingIntent } from '@/chat/outgoing-intent';
import {
  createRecordingControl,
  type RecordingControl,
  type RecordingState,
} from '@/screens/media/recording/recording-control';
import { type MessengerSource, useCallBusy, useMessengerSource } from '@/screens/shell/messenger-context';

/**
 * One shared object: `useSyncExternalStore` compares snapshots by identity, and a new object at
 * each read would make it render without end.
 */
const IDLE: RecordingState = { phase: 'idle', atLimit: false, visual: undefined, error: '' };

export type ContactRecorder = ReturnType<typeof createContactRecorder>;

/** Records voice messages on the board: one at a time, for the contact whose button is held, while earlier ones are still sent. */
function createContactRecorder(messenger: MessengerSource) {
  const changes = createListeners();
  /** The newest first. */
  let recordings: { readonly contact: string; readonly control: RecordingControl }[] = [];

  function newRecording(contact: string): RecordingControl {
    // Looked up at each use instead of being kept, because the contact may be blocked, or the
    // dialog or hub replaced, between the start of a recording and its sending.
    const conversation = () => {
      const { hub } = messenger.current();
      return hub?.blocked.has(contact) ? undefined : hub?.dialogs.get(contact)?.conversation;
    };
    const control = createRecordingControl<OutgoingIntent>(() => ({
      enabled: !messenger.current().hub?.calls.isCalling,
      options: {},
      reserve: () => conversation()?.reserveOutgoing(),
      async onRecorded(voice, place) {
        // Whoever was blocked while speaking lasted has no conversation here, and the voice is not
        // sent.
        const chat = conversation();
        if (!chat) throw new Error('Диалог недоступен.');
        await awaitLocalMessageSave(saved => chat.sendVoice(voice, undefined, saved, place));
      },
    }));
    control.watch(changes.notify);
    return control;
  }
  /** What a finger is held for. */
  const held = () => recordings.find(({ control }) => ['starting', 'listening'].includes(control.state().phase));
  // A stop or cancel from a button whose contact is not the one being recorded finds nothing and
  // does nothing.
  const heldFor = (contact: string) => {
    const recording = held();
    return recording?.contact === contact ? recording.control : undefined;
  };
  return {
    watch: changes.add,
    isRecording: () => held() !== undefined,
    of(contact: string): RecordingState {
      // The newest recording that is busy or failed wins. With a new one 'listening' and an old
      // one 'processing' the answer is 'listening'; once the new one is idle without an error,
      // 'processing' shows again.
      const states = recordings.flatMap(each => (each.contact === contact ? [each.control.state()] : []));
      return states.find(({ phase, error }) => phase !== 'idle' || error) ?? IDLE;
    },
    start(contact: string) {
      // One hold at a time, whoever the contact is; a second start is ignored.
      if (held()) return;
      const control = newRecording(contact);
      // Idle recordings are dropped here, and their errors with them, while those still being sent
      // stay. The new one is listed before it starts, so that listeners told of its first change
      // already find it.
      recordings = [{ contact, control }, ...recordings.filter(each => each.control.state().phase !== 'idle')];
      control.start();
    },
    stop: (contact: string) => heldFor(contact)?.stop(),
    cancel: (contact: string) => heldFor(contact)?.cancel(),
    interrupt() {
      // Goes to all recordings, also those no longer held.
      for (const { control } of recordings) control.interrupt();
    },
    leave() {
      for (const { control } of recordings) control.leave();
    },
  };
}

/** The recorder of the board around. */
export const ContactRecorderContext = createContext<ContactRecorder | undefined>(undefined);

/** Makes the board's recorder. It ends with the board, and when a call needs the microphone. */
export function useBoardRecorder(): ContactRecorder {
  const messenger = useMessengerSource();
  const isOnCall = useCallBusy();
  const [recorder] = useState(() => createContactRecorder(messenger));
  // `leave` itself is the cleanup, so it runs when the board is unmounted.
  useEffect(() => recorder.leave, [recorder]);
  useEffect(() => {
    if (isOnCall) recorder.interrupt();
  }, [recorder, isOnCall]);
  return recorder;
}

/** What is being recorded for a contact. */
export function useContactRecording(contact: string): RecordingState {
  const recorder = useContext(ContactRecorderContext);
  // Outside a provider a contact reads as idle and there is nothing to watch.
  const read = () => recorder?.of(contact) ?? IDLE;
  return useSyncExternalStore(recorder?.watch ?? watchNothing, read);
}

/**
 * Kept outside the hook: a new function at each render would make React subscribe again each time.
 */
const watchNothing = () => () => {};
