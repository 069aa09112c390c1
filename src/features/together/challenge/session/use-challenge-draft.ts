import { useState } from 'react';
import { hasSameMembers } from '@/basics/same-members';
import type { OpenChat } from '@/chat/open-chat';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import { challengeExample } from '@/model/activities/challenge/steps';
import type { ChallengeIndex } from '@/model/activities/challenge/threads';
import { entryRef } from '@/model/activities/packet-text';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { findStep } from '../sending/put-steps';
import { type ChallengeForm, draftOfForm, emptyForm, fileOf } from './challenge-form';
import { useMedia } from './use-media';
import { useSavedDraft } from './use-saved-draft';

type ChallengeDraftOptions = {
  /** Of a group. */
  chat: OpenChat;
  index: ChallengeIndex;
  participants: readonly ToolPerson[];
  /** A challenge is being made, and not the own step in one. */
  isCreating: boolean;
};

/** What is being made, with its photos and videos, and what the device has kept of an earlier challenge. */
export function useChallengeDraft({ chat, index, participants, isCreating }: ChallengeDraftOptions) {
  const own = chat.publicKey;
  const saved = useSavedDraft(chat, index);
  const { started } = saved;
  const media = useMedia();
  /** As it was when the user got it. */
  const [given, setGiven] = useState(() => emptyForm(own));
  const [written, setWritten] = useState(given);
  const begin = (form: ChallengeForm) => {
    setGiven(form);
    setWritten(form);
  };
  // As long as nothing of it stands in the chat, whoever leaves isn't chosen any more.
  const gone =
    isCreating && !started ? written.people.filter(key => !participants.some(one => one.publicKey === key)) : [];
  const form = gone.length ? { ...written, people: written.people.filter(key => !gone.includes(key)) } : written;
  return {
    saved,
    media,
    form,
    /** Those who were chosen, and have left the group since. */
    gone,
    /** It would be lost with the window. */
    isTouched: !!media.first || !!media.example || !hasSameMembers(written, given),
    isExampleDue:
      isCreating &&
      !!started &&
      !!saved.draft?.example &&
      !media.example &&
      !findStep(chat, challengeExample(entryRef(started.root.entry))),
    edit: (more: Partial<ChallengeForm>) => setWritten(known => ({ ...known, ...more })),
    begin,
    clear() {
      media.clear();
      begin(emptyForm(own));
    },
    /** Keeps the challenge on the device, as it is about to be sent. */
    async keep(): Promise<ChallengeDraft> {
      const place = { groupId: chat.summary!.id, own, index };
      const draft = saved.draft && started ? { ...saved.draft } : draftOfForm(form, media.first!.meta, place);
      if (media.example) draft.example = fileOf(media.example.meta);
      await saved.keep(draft);
      return draft;
    },
  };
}
