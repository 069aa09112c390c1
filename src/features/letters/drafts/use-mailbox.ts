import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { decodeBase64 } from '@/core/crypto/codecs';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { hasContent, sameMailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { SOCIAL_MEDIA_LIMIT } from '@/model/letters/social-bundle';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useVoiceRecording } from '@/screens/media/recording/use-voice-recording';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useLetterContacts } from '../runtime/use-letter-contacts';
import { withIdea } from './draft-ideas';
import { createMailboxController } from './mailbox-controller';
import type { MailboxMediaItem } from './pickers';

export type Mailbox = ReturnType<typeof useMailbox>;

/**
 * What both mailboxes do: they show letters, and write them. `hub` stays the same for the life of the screen, as does
 * `initialLetter`, which is shown first.
 */
export function useMailbox(hub: Messenger, initialLetter?: string, mode: SocialLetter['mode'] = 'support') {
  const [controller] = useState(() => createMailboxController(hub, mode, initialLetter));
  const { current, watch, start, attach, ...actions } = controller;
  const state = useSyncExternalStore(watch, current);
  useEffect(start, [start]);

  const { page, draft, edited, idea, loaded, busy } = state;
  const attachmentsFull = draft.assets.length >= SOCIAL_MEDIA_LIMIT;
  const isWriting = useAppVisible() && page === 'compose' && loaded && !busy && !attachmentsFull;
  const recorder = useVoiceRecording(
    ({ mime, duration, base64 }, _place, waveform) =>
      attach({ name: voiceFileName(mime), mime, duration, data: decodeBase64(base64), ...(waveform && { waveform }) }),
    isWriting,
    undefined,
    { pauseOnRelease: true, captureWaveform: true, context: page, calling: useCallBusy() },
  );
  const recordingPending = recorder.starting || recorder.hasRecording || recorder.processing;
  /** There is something to be kept, or dropped. */
  const isWritten = edited ? !sameMailboxDraft(draft, edited) : hasContent(draft);
  useBegunWork(isWritten && (page === 'compose' || page === 'preview'), 'device');
  const isRecipient = useLetterContacts().some(({ publicKey }) => publicKey === draft.peer);
  const hasWords = draft.title.trim() !== '' && (draft.text.trim() !== '' || draft.assets.length > 0);
  const canPreview = loaded && !busy && !idea && !recordingPending && isRecipient && hasWords;
  return {
    ...state,
    ...actions,
    // Whoever isn't a contact any more can't be written to: somebody else has to be chosen.
    draft: isRecipient || draft.peer === '' ? draft : { ...draft, peer: '' },
    hub,
    mode,
    recorder,
    attachmentsFull,
    recordingPending,
    hasDraft: recordingPending || isWritten,
    editingSavedDraft: edited !== undefined,
    /** All is there that a letter needs. */
    canPreview,
    canAppendIdea: idea !== undefined && withIdea(draft, idea, 'append') !== undefined,
    canUndoIdea: state.replaced !== undefined,
    /** Fails with what its recorder has to say. */
    attachReel: (video: MailboxMediaItem) => attach(video, 'round'),
    async send(): Promise<void> {
      if (canPreview) await controller.send();
    },
  };
}
