import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';

/** Where the drafts of one mailbox lie: what is written of them, and their media in a folder beside it. */
export type MailboxDraftStore = {
  /** The media of an account, each under its id. */
  folderOf(account: string): string;
  /** The name of a file among them that holds what is written, where there is one. */
  indexOf(account: string): Promise<string | null>;
  read(account: string): Promise<string | null>;
  /** Null removes it. After a crash it is there as it was, or as it is now. */
  write(account: string, text: string | null): Promise<void>;
};

const FOLDERS = { support: 'rivu-support-drafts', together: 'rivu-together-drafts' };
/** The two take turns, so that one is always whole. An entry names the one that holds. */
const INDEXES = ['index-a.json', 'index-b.json'] as const;

const folderIn = (mailbox: string) => (account: string) => `${files.documents}${mailbox}/${account}/`;

export const togetherDraftStore: MailboxDraftStore = {
  folderOf: folderIn(FOLDERS.together),
  indexOf: async () => null,
  read: account => keyValueStore.getItem(`rivu.together-draft.v1:${account}`),
  write: (account, text) => writeEntry(`rivu.together-draft.v1:${account}`, text),
};

const supportKey = (account: string) => `rivu.support-draft.v1:${account}`;

export const supportDraftStore: MailboxDraftStore = {
  folderOf: folderIn(FOLDERS.support),
  indexOf: account => keyValueStore.getItem(supportKey(account)),
  async read(account) {
    const entry = await supportDraftStore.indexOf(account);
    // Old installations hold the drafts in the entry itself.
    if (!INDEXES.some(index => index === entry)) return entry;
    const index = supportDraftStore.folderOf(account) + entry;
    return (await files.info(index)) && files.readText(index);
  },
  async write(account, text) {
    const folder = supportDraftStore.folderOf(account);
    const [first, second] = INDEXES;
    const next = (await supportDraftStore.indexOf(account)) === first ? second : first;
    if (text !== null) await files.write(folder + next, text);
    await writeEntry(supportKey(account), text === null ? null : next);
    for (const index of INDEXES) {
      // What is left of it goes at the next start.
      if (text === null || index !== next) await files.remove(folder + index).catch(() => {});
    }
  },
};

/** By the mode of their letters. */
export const draftStores = { support: supportDraftStore, together: togetherDraftStore };

/** Of a deleted account no letter stays that was never sent. */
export async function clearDraftsOwner(account: string): Promise<void> {
  for (const { folderOf } of Object.values(draftStores)) await files.remove(folderOf(account));
}

async function writeEntry(key: string, text: string | null): Promise<void> {
  await (text === null ? keyValueStore.removeItem(key) : keyValueStore.setItem(key, text));
}
