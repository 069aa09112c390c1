import { createContext, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OutgoingIntent } from '@/chat/outgoing-intent';
import { createRecordingControl, type RecordingState } from '@/screens/media/recording/recording-control';
import { type MessengerSource, useCallBusy, useMessengerSource } from '@/screens/shell/messenger-context';

const IDLE: RecordingState = { phase: 'idle', atLimit: false, visual: undefined, error: '' };

export type ContactRecorder = ReturnType<typeof createContactRecorder>;

/** Records voice messages on the board: one at a time, for the contact whose button is held. */
function createContactRecorder(messenger: MessengerSource) {
  let peer: string | undefined;
  const conversation = () => {
    const { hub } = messenger.current();
    return peer === undefined || hub?.blocked.has(peer) ? undefined : hub?.dialogs.get(peer)?.conversation;
  };
  const control = createRecordingControl<OutgoingIntent>(() => {
    const { hub } = messenger.current();
    return {
      enabled: !hub?.calls.isCalling,
      options: {},
      reserve: () => conversation()?.reserveOutgoing(),
      async onRecorded(voice, place) {
        const chat = conversation();
        if (!chat) throw new Error('Диалог недоступен.');
        await awaitLocalMessageSave(saved => chat.sendVoice(voice, undefined, saved, place));
      },
    };
  });
  return {
    watch: control.watch,
    /** A finger is held for it. */
    isRecording: () => control.state().phase === 'starting' || control.state().phase === 'listening',
    of: (contact: string) => (contact === peer ? control.state() : IDLE),
    start(contact: string) {
      if (control.state().phase !== 'idle') return;
      peer = contact;
      control.start();
    },
    stop(contact: string) {
      if (contact === peer) control.stop();
    },
    cancel(contact: string) {
      if (contact === peer) control.cancel();
    },
    interrupt: control.interrupt,
    leave: control.leave,
  };
}

/** The recorder of the board around. */
export const ContactRecorderContext = createContext<ContactRecorder | undefined>(undefined);

/** Makes the board's recorder. It ends with the board, and when a call needs the microphone. */
export function useBoardRecorder(): ContactRecorder {
  const messenger = useMessengerSource();
  const isOnCall = useCallBusy();
  const [recorder] = useState(() => createContactRecorder(messenger));
  useEffect(() => recorder.leave, [recorder]);
  useEffect(() => {
    if (isOnCall) recorder.interrupt();
  }, [recorder, isOnCall]);
  return recorder;
}

/** What is being recorded for a contact. */
export function useContactRecording(contact: string): RecordingState {
  const recorder = useContext(ContactRecorderContext);
  const read = () => recorder?.of(contact) ?? IDLE;
  return useSyncExternalStore(recorder?.watch ?? watchNothing, read);
}

const watchNothing = () => () => {};
