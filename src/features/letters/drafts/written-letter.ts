import { createKeptRecord } from '@/basics/use-part';
import type { MailboxDraftRepository, SavedMailboxDraft } from '@/model/letters/drafts/draft-repository';
import { emptyMailboxDraft, type MailboxDraft } from '@/model/letters/drafts/mailbox-draft';

type WrittenState = {
  /** What is being written. */
  readonly draft: MailboxDraft;
  /** The saved draft that it was opened from, as it was then. */
  readonly edited: MailboxDraft | undefined;
  readonly savedDrafts: readonly SavedMailboxDraft[];
  /** The drafts were read: now they can be changed. */
  readonly loaded: boolean;
  /** All that was written is stored. */
  readonly saved: boolean;
};

export type WrittenLetter = ReturnType<typeof createWrittenLetter>;

export type WrittenPatch = Partial<Pick<MailboxDraft, 'peer' | 'peerChosen' | 'title' | 'text'>>;

/** The letter that is being written, beside the saved drafts. `report` hears why a word couldn't be stored. */
export function createWrittenLetter(drafts: MailboxDraftRepository, report: (failure: unknown) => void) {
  const { current, watch, put, notify } = createKeptRecord<WrittenState>({
    draft: emptyMailboxDraft(),
    edited: undefined,
    savedDrafts: [],
    loaded: false,
    saved: false,
  });
  let stored = Promise.resolve();

  const change = (news: Partial<WrittenState>) => {
    put({ ...current(), ...news });
    notify();
  };

  /** Of the words that come meanwhile, the newest stand for all. */
  async function storeNewest(): Promise<void> {
    const { saved, draft } = current();
    if (saved) return;
    await drafts.save(draft);
    if (draft === current().draft) change({ saved: true });
  }

  return {
    current,
    watch,

    /** Resolves when all words so far are stored. */
    settled: () => stored,

    /** Every word is stored at once. */
    write(patch: WrittenPatch): void {
      change({ draft: { ...current().draft, ...patch }, saved: false });
      stored = stored.then(storeNewest).catch(report);
    },

    /** Goes on with a draft that is stored already. */
    goOn: (draft: MailboxDraft, edited = current().edited, savedDrafts = current().savedDrafts) =>
      change({ draft, edited, savedDrafts, saved: true }),

    /** What was written is put away: what comes now is a new letter. */
    beginAnew: (peer: string, savedDrafts = current().savedDrafts) =>
      change({ draft: emptyMailboxDraft(peer), edited: undefined, savedDrafts, saved: true }),

    list: (savedDrafts: readonly SavedMailboxDraft[]) => change({ savedDrafts }),

    /** From now on it can be changed. */
    open: () => change({ loaded: true, saved: true }),
  };
}
