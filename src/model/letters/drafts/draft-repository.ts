import { areDistinct, isHex, isRecord } from '@/basics/record-checks';
import { files } from '@/platform/files';
import type { LetterRef } from '../social-letter';
import { draftTurns, type MailboxDraftStore } from './draft-stores';
import {
  emptyMailboxDraft,
  hasContent,
  type MailboxDraft,
  type MailboxDraftAsset,
  parseMailboxDraft,
} from './mailbox-draft';
import { readMedium, writeMedium } from './medium-files';

export type SavedMailboxDraft = { id: string; draft: MailboxDraft };

/** A draft with the content of its media, in their order. */
export type FilledDraft = { draft: MailboxDraft; payloads: readonly Uint8Array[] };

export type MailboxDraftRepository = ReturnType<typeof supportDraftRepository>;

type MailboxDraftState = {
  version: 2;
  /** Newest first. */
  saved: SavedMailboxDraft[];
  /** The one that is being written. */
  active?: MailboxDraft;
  /** The saved one that `active` was opened from. It stays among the saved ones meanwhile. */
  editing?: string;
  /** The id of the letter that `active` was becoming when it was written last. */
  sending?: string;
};

const UNREADABLE = 'Не удалось прочитать черновик.';

const tidied = new Set<string>();
/** The letters that this run of the app has begun to store. */
const begun = new Set<string>();

/** The drafts of one mailbox. `account` is the profile's public key. Every change is there whole after a crash, or not at all. */
export function supportDraftRepository(store: MailboxDraftStore, account: string) {
  const folder = store.folderOf(account);

  const inTurn = <Result>(work: () => Promise<Result>) =>
    draftTurns.run(account, async () => {
      if (!tidied.has(folder)) {
        await store.takeRestored(account);
        // Once: later there may be media whose draft is just being stored.
        tidied.add(folder);
        // Drafts that can't be read now say so to whoever asks for them.
        await tidy().catch(() => {});
      }
      return work();
    });

  /** An app that was killed may have left something of drafts that are gone, or never came to be. */
  async function tidy(): Promise<void> {
    const [used, index] = [idsOf(await read()), await store.indexOf(account)];
    for (const { uri, name } of await files.list(folder)) {
      if (!used.has(name) && name !== index) await files.remove(uri);
    }
  }

  const read = async () => parseState(await store.read(account));
  const write = (state: MailboxDraftState) =>
    store.write(account, state.active || state.saved.length ? JSON.stringify(state) : null);

  /** Removes the media of `draft` that nothing needs any more. */
  async function release(
    state: MailboxDraftState,
    assets: readonly Pick<MailboxDraftAsset, 'id'>[] = [],
  ): Promise<void> {
    const used = idsOf(state);
    await Promise.all(assets.filter(({ id }) => !used.has(id)).map(({ id }) => files.remove(folder + id)));
  }

  /**
   * Stores a draft with its media, `change` puts it into the state: all of it or nothing. `check` fails when that is no longer
   * wanted.
   */
  async function fill(
    { draft: { assets }, payloads }: FilledDraft,
    state: MailboxDraftState,
    change: Partial<MailboxDraftState>,
    check: () => void,
  ): Promise<void> {
    try {
      for (const [place, { id }] of assets.entries()) {
        check();
        await writeMedium(folder + id, payloads[place]!);
      }
      check();
      await write({ ...state, ...change });
    } catch (failure) {
      await release(state, assets).catch(() => {});
      throw failure;
    }
  }

  return {
    /** The draft that is being written; an empty one when there is none. */
    load: () => inTurn(async () => (await read()).active ?? emptyMailboxDraft()),

    /** Which saved draft that is, if any. */
    editing: () => inTurn(async () => (await read()).editing),

    list: () => inTurn(async () => (await read()).saved),

    /** The letter that the draft was becoming when an earlier run of the app was killed. */
    interrupted: () =>
      inTurn(async (): Promise<LetterRef | undefined> => {
        const { active, sending } = await read();
        if (!active || sending === undefined || begun.has(sending)) return undefined;
        return { peer: active.peer, from: 'me', id: sending };
      }),

    /** With `sending` it is about to become the letter of that id. */
    async save(draft: MailboxDraft, sending?: string): Promise<void> {
      const active = parseMailboxDraft(draft);
      if (sending !== undefined) begun.add(sending);
      await inTurn(async () => {
        const { sending: _, ...state } = await read();
        await write({ ...state, active, ...(sending !== undefined && { sending }) });
      });
    },

    /** Goes on with a saved draft. Fails while another one is being written. */
    openSaved: (id: string) =>
      inTurn(async () => {
        const state = await read();
        const found = state.saved.find(each => each.id === id);
        if (!found || state.editing !== undefined || (state.active && hasContent(state.active))) {
          throw new Error(UNREADABLE);
        }
        await write({ ...state, active: found.draft, editing: id });
        return found.draft;
      }),

    /**
     * Ends the writing: the draft is kept among the saved ones, thrown away, or gone with its letter. `id` is for one that is
     * saved for the first time. Gives the saved drafts.
     */
    finish: (action: 'save' | 'discard' | 'sent', id: string) =>
      inTurn(async () => {
        const { saved, active, editing } = await read();
        const edited = saved.find(each => each.id === editing);
        const others = action === 'discard' ? saved : saved.filter(each => each !== edited);
        const kept = action === 'save' && active ? [{ id: editing ?? id, draft: active }] : [];
        const next: MailboxDraftState = { version: 2, saved: [...kept, ...others] };
        await write(next);
        await release(next, [...(edited?.draft.assets ?? []), ...(active?.assets ?? [])]);
        return next.saved;
      }),

    /** Stores a medium, for a draft that is saved with it next. */
    add: ({ id }: MailboxDraftAsset, content: Uint8Array) => inTurn(() => writeMedium(folder + id, content)),

    read: (asset: MailboxDraftAsset) => inTurn(() => readMedium(folder + asset.id, asset)),

    /** For a medium that was taken out of the draft. */
    removeAsset: (asset: Pick<MailboxDraftAsset, 'id'>) =>
      inTurn(async () => release({ version: 2, saved: (await read()).saved }, [asset])),

    /** Goes on with another draft in place of the one that is being written. */
    replace(filled: FilledDraft, check: () => void): Promise<void> {
      const active = checkFilled(filled);
      return inTurn(async () => {
        const { editing: _, sending: __, ...state } = await read();
        await fill(filled, state, { active }, check);
        await release({ ...state, active }, state.active?.assets);
      });
    },

    /** Puts a draft among the saved ones, unless it is there already. */
    saveCopy(id: string, filled: FilledDraft, check: () => void): Promise<void> {
      const draft = checkFilled(filled);
      return inTurn(async () => {
        check();
        const state = await read();
        if (state.saved.some(each => each.id === id)) return;
        await fill(filled, state, { saved: [{ id, draft }, ...state.saved] }, check);
      });
    },

    /** Takes such a copy away again, unless somebody already writes on. */
    removeCopy: (id: string) =>
      inTurn(async () => {
        const state = await read();
        const copy = state.saved.find(each => each.id === id);
        if (!copy || state.editing === id) return;
        const next = { ...state, saved: state.saved.filter(each => each !== copy) };
        await write(next);
        await release(next, copy.draft.assets);
      }),
  };
}

function checkFilled({ draft, payloads }: FilledDraft): MailboxDraft {
  if (payloads.length !== draft.assets.length) throw new Error('Не удалось сохранить черновик.');
  return parseMailboxDraft(draft);
}

function idsOf({ active, saved }: MailboxDraftState): Set<string> {
  const drafts = [...saved.map(({ draft }) => draft), ...(active ? [active] : [])];
  return new Set(drafts.flatMap(({ assets }) => assets.map(({ id }) => id)));
}

function parseState(text: string | null): MailboxDraftState {
  if (text === null) return { version: 2, saved: [] };
  const state: unknown = JSON.parse(text);
  if (!isRecord(state)) throw new Error(UNREADABLE);
  // From before drafts could be saved.
  if (state.version === 1) return { version: 2, saved: [], active: parseMailboxDraft(state) };
  if (state.version !== 2 || !Array.isArray(state.saved)) throw new Error(UNREADABLE);
  const saved = state.saved.map(parseSaved);
  const ids = saved.map(({ id }) => id);
  const { editing, sending } = state;
  const active = state.active === undefined ? undefined : parseMailboxDraft(state.active);
  const isSound = editing === undefined || (active && typeof editing === 'string' && ids.includes(editing));
  if (!areDistinct(ids) || !isSound) throw new Error(UNREADABLE);
  return {
    version: 2,
    saved,
    ...(active && { active }),
    ...(editing !== undefined && { editing: editing as string }),
    ...(isHex(sending, 32) && { sending }),
  };
}

function parseSaved(value: unknown): SavedMailboxDraft {
  if (!isRecord(value) || !isHex(value.id, 32)) throw new Error(UNREADABLE);
  return { id: value.id, draft: parseMailboxDraft(value.draft) };
}
