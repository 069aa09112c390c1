/*
 * Changes the media of the letter that is being written, in the stored draft and in `written`
 * alike. The stored side goes first, so when it fails `written` keeps the draft it had. Picking
 * and removing go through `work.act`, which reports a failure, while attaching goes through
 * `work.attempt`, which throws it to the caller.
 */
import type { MailboxDraftRepository } from '@/model/letters/drafts/draft-repository';
import { type DescribedMedium, SOCIAL_MEDIA_LIMIT } from '@/model/letters/social-bundle';
import { addMedia } from './draft-media';
import type { MailboxWork } from './mailbox-work';
import { type MailboxMediaItem, type MediaSource, pickMailboxMedia } from './pickers';
import type { WrittenLetter } from './written-letter';

type Needs = {
  drafts: MailboxDraftRepository;
  written: WrittenLetter;
  work: MailboxWork;
  /** Ends the picking. */
  signal: AbortSignal;
  isLive: () => boolean;
};

/** Photos, films, files and recordings of the letter that is being written. */
export function createLetterMedia({ drafts, written, work, signal, isLive }: Needs) {
  const add = async (items: readonly MailboxMediaItem[], videoShape?: DescribedMedium['videoShape']) =>
    written.goOn(await addMedia(drafts, written.current().draft, items, videoShape));

  return {
    read: drafts.read,

    /** Says what goes wrong. */
    async pick(kind: 'image' | 'video' | 'file', source: MediaSource): Promise<void> {
      const room = SOCIAL_MEDIA_LIMIT - written.current().draft.assets.length;
      if (room <= 0) return;
      await work.act(async () => {
        const items = await pickMailboxMedia(room, kind, source, signal, work.complain);
        // Picking can take long, and the mailbox may have been closed meanwhile: then nothing is
        // added.
        if (items.length && isLive()) await add(items);
      }, 'Добавляем вложения…');
    },

    /** Fails with what goes wrong. */
    attach: (item: MailboxMediaItem, videoShape?: DescribedMedium['videoShape']) =>
      work.attempt(() => add([item], videoShape)),

    remove: (id: string) =>
      work.act(async () => {
        const { draft } = written.current();
        const next = { ...draft, assets: draft.assets.filter(asset => asset.id !== id) };
        // The draft lets go of the asset before its payload is deleted. The other way round, a
        // failure in between would leave a draft that names a missing payload.
        await drafts.save(next);
        written.goOn(next);
        await drafts.removeAsset({ id });
      }),
  };
}
