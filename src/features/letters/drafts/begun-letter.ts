import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { MailboxDraftRepository } from '@/model/letters/drafts/draft-repository';
import { hasContent } from '@/model/letters/drafts/mailbox-draft';
import { findSocialLetter, removeSocialLetter } from '@/model/letters/letter-store';

/** What was being written when the mailbox was left, or the app ended. */
export async function readBegunLetter({ identity }: Messenger, drafts: MailboxDraftRepository) {
  // The app was killed while it stored a letter: that is there and needs no draft, or nothing of it stays.
  const letter = await drafts.interrupted();
  if (letter && (await findSocialLetter(identity!, letter))) await drafts.finish('sent', letter.id);
  else if (letter) await removeSocialLetter(identity!, letter);

  const draft = await drafts.load();
  const editing = await drafts.editing();
  const savedDrafts = await drafts.list();
  const edited = savedDrafts.find(({ id }) => id === editing)?.draft;
  return { draft, edited, savedDrafts, isBegun: hasContent(draft) || edited !== undefined };
}
