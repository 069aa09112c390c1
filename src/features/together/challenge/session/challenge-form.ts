import type { OpenChat } from '@/chat/open-chat';
import type { Attachment } from '@/core/formats/attachment';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import type { ChallengeMode, ChallengeSource } from '@/model/activities/challenge/packet';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import type { ChallengeIndex, ChallengeThread } from '@/model/activities/challenge/threads';
import type { ToolEntry } from '@/model/activities/packet-text';
import { ownStarts } from './use-saved-draft';

/** What is being written for a new challenge, or for the own step. */
export type ChallengeForm = {
  title: string;
  description: string;
  comment: string;
  mode: ChallengeMode;
  /** Public keys in their order, the owner first. */
  people: readonly string[];
  source: ChallengeSource | null;
};

export function emptyForm(own: string): ChallengeForm {
  return { title: '', description: '', comment: '', mode: 'ordered', people: [own], source: null };
}

/** The form once more, from a draft or a challenge that was made of it. */
export function formOf(written: Omit<ChallengeForm, 'people'>, people: readonly string[]): ChallengeForm {
  const { title, description, comment, mode, source } = written;
  return { title, description, comment, mode, source, people };
}

/** The form of a challenge that begins with a step of another one, in another group. */
export function carriedForm(
  chat: OpenChat,
  { root }: ChallengeThread,
  step: ChallengeThread['contributions'][number],
): ChallengeForm {
  const { title, description, source } = root.packet;
  // A step that was carried before keeps its first author.
  const credit = step === root ? source : null;
  const authorName = publicNameOf(chat, step.entry);
  return {
    ...emptyForm(chat.publicKey),
    title,
    description,
    source: credit ?? (authorName ? { authorName, title } : null),
  };
}

/** What their group calls the author of a message. What the user has called them is nobody else's business. */
function publicNameOf({ summary }: OpenChat, { author, message }: ToolEntry): string {
  const member = summary?.members.find(({ publicKey }) => publicKey === author);
  return (member?.name || ('author' in message && message.authorName) || '').trim();
}

type ChallengePlace = { groupId: string; own: string; index: ChallengeIndex };

/** A new challenge that begins with `photo`. */
export function draftOfForm(form: ChallengeForm, photo: Attachment, place: ChallengePlace): ChallengeDraft {
  const { groupId, own, index } = place;
  const { people, title, description, comment, ...rest } = form;
  const words = { title: title.trim(), description: description.trim(), comment: comment.trim() };
  const first = fileOf(photo);
  // One with this photo that never came to be launched is taken up again where it stands.
  const earlier = ownStarts(index, own).filter(
    ({ launch, root: { entry } }) => launch || entry.message.attachment?.digest !== first.digest,
  );
  return {
    plan: createChallengePlan({ groupId, ...words, ...rest, participants: people, owner: own }),
    participants: people,
    first,
    example: null,
    priorRoots: earlier.map(({ root }) => root.entry.message.id),
  };
}

/** What a draft keeps of a photo or video. */
export function fileOf({ caption: _, delivery: __, ...file }: Attachment): Attachment {
  return file;
}
