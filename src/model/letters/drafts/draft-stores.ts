import { createSerialQueue } from '@/basics/serial-queue';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';

/** Where the drafts of one mailbox lie: what is written of them, and their media in a folder beside it. */
export type MailboxDraftStore = ReturnType<typeof storeOf>;

/** In one of these files earlier versions kept what is written of letters of support. */
const INDEXES: readonly (string | null)[] = ['index-a.json', 'index-b.json'];

function storeOf(mailbox: 'support' | 'together') {
  const keyOf = (account: string) => `rivu.${mailbox}-draft.v1:${account}`;
  const mediaKey = (account: string, id: string) => `${keyOf(account)}:media:${id}`;
  const folderOf = (account: string) => `${files.documents}rivu-${mailbox}-drafts/${account}/`;
  return {
    /** The media of an account, each under its id. */
    folderOf,

    /** Under which a backup has one of them. */
    mediaKey,

    /** Puts the media that a backup has brought back among the others. */
    async takeRestored(account: string): Promise<void> {
      const start = mediaKey(account, '');
      for (const key of await keyValueStore.getKeys(start)) {
        await files.write(folderOf(account) + key.slice(start.length), (await keyValueStore.getItem(key))!);
        await keyValueStore.removeItem(key);
      }
    },

    /** The name of a file among them that still holds what is written. */
    async indexOf(account: string): Promise<string | null> {
      const entry = await keyValueStore.getItem(keyOf(account));
      return INDEXES.includes(entry) ? entry : null;
    },

    async read(account: string): Promise<string | null> {
      const entry = await keyValueStore.getItem(keyOf(account));
      if (!INDEXES.includes(entry)) return entry;
      const index = folderOf(account) + entry;
      return (await files.info(index)) && files.readText(index);
    },

    /** Null removes it. It is one quick write: people type, and may leave at any word. */
    write: (account: string, text: string | null): Promise<void> =>
      text === null ? keyValueStore.removeItem(keyOf(account)) : keyValueStore.setItem(keyOf(account), text),
  };
}

/** Both mailboxes of an account take turns. */
export const draftTurns = createSerialQueue();

/** By the mode of their letters. */
export const draftStores = { support: storeOf('support'), together: storeOf('together') };

/** Of a deleted account no letter stays that was never sent. */
export function clearDraftsOwner(account: string): Promise<void> {
  return draftTurns.run(account, async () => {
    for (const { folderOf, takeRestored, write } of Object.values(draftStores)) {
      await takeRestored(account);
      await write(account, null);
      await files.remove(folderOf(account));
    }
  });
}
