import { createKeptRecord } from '@/basics/use-part';
import { prepareMailboxDraftCopy } from '@/chat/letters/copy-letter';
import { isUnsent } from '@/chat/letters/letter-retries';
import { socialRuntime } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { failureText } from '@/core/i18n/failure-text';
import { readableNetworkError, visibleError } from '@/core/i18n/readable-errors';
import { type SavedMailboxDraft, supportDraftRepository } from '@/model/letters/drafts/draft-repository';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import {
  emptyMailboxDraft,
  hasContent,
  type MailboxDraft,
  sameMailboxDraft,
} from '@/model/letters/drafts/mailbox-draft';
import { findSocialLetter, removeSocialLetter, setMailboxFavorites } from '@/model/letters/letter-store';
import { type DescribedMedium, SOCIAL_MEDIA_LIMIT } from '@/model/letters/social-bundle';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { takeFor, takenMeanwhile } from '@/screens/media/picking/camera-app';
import { envelopeActionSound } from '@/ui/sounds/alerts';
import { letterContacts } from '../runtime/use-letter-contacts';
import { hasRoomFor, type LetterIdea, withIdea } from './draft-ideas';
import { addMedia, newDraftId } from './draft-media';
import { type MailboxMediaItem, type MediaSource, pickMailboxMedia } from './pickers';
import { packDraft } from './send-draft';

export type MailboxPage = 'list' | 'letter' | 'compose' | 'preview';

export type MailboxState = {
  readonly page: MailboxPage;
  /** The open letter, by its `socialLetterRef`. */
  readonly selected: string | undefined;
  /** What is being written. */
  readonly draft: MailboxDraft;
  /** The saved draft that it was opened from, as it was then. */
  readonly edited: MailboxDraft | undefined;
  readonly savedDrafts: readonly SavedMailboxDraft[];
  /** The drafts were read: now they can be changed. */
  readonly loaded: boolean;
  /** All that was written is stored. */
  readonly saved: boolean;
  /** One thing at a time is done with letters and drafts. */
  readonly busy: boolean;
  /** Both in Russian. */
  readonly error: string;
  readonly notice: string;
  /** Waits until people say what becomes of their own words. */
  readonly idea: LetterIdea | undefined;
  /** The words that an idea has replaced. */
  readonly replaced: Pick<MailboxDraft, 'title' | 'text'> | undefined;
};

const SENDING = 'Конверт сохранён. Отправляем близкому человеку…';
const BUSY = 'Не удалось сохранить. Попробуйте ещё раз.';

/** One open mailbox: its page, the letter that is being written, and the saved drafts. `initialLetter` is shown first. */
export function createMailboxController(hub: Messenger, mode: SocialLetter['mode'], initialLetter?: string) {
  const drafts = supportDraftRepository(draftStores[mode], hub.publicKey!);
  const mailbox = `${hub.publicKey}:${mode}`;
  const closing = new AbortController();
  const record = createKeptRecord<MailboxState>({
    page: initialLetter === undefined ? 'list' : 'letter',
    selected: initialLetter,
    draft: emptyMailboxDraft(),
    edited: undefined,
    savedDrafts: [],
    loaded: false,
    saved: false,
    busy: false,
    error: '',
    notice: '',
    idea: undefined,
    replaced: undefined,
  });
  const { current } = record;
  let stored = Promise.resolve();

  const change = (news: Partial<MailboxState>) => {
    record.put({ ...current(), ...news });
    record.notify();
  };
  const report = (failure: unknown) => change({ error: visibleError(failureText(failure)) });
  const mayChange = () => current().loaded && !current().busy;
  const isLive = () => !closing.signal.aborted && !hub.closed;
  const assertLive = () => {
    if (!isLive()) throw new Error('Профиль изменился.');
  };
  const isRecipient = (peer: string) => letterContacts(hub).some(({ publicKey }) => publicKey === peer);

  /** Fails with what goes wrong, and while something else is done. `notice` tells people what takes so long, in Russian. */
  async function attempt(work: () => Promise<void>, notice = ''): Promise<void> {
    if (current().busy) throw new Error(BUSY);
    change({ busy: true, error: '', ...(notice && { notice }) });
    try {
      await stored;
      await work();
    } finally {
      change({ busy: false, ...(notice && current().notice === notice && { notice: '' }) });
    }
  }

  async function act(work: () => Promise<void>, notice?: string): Promise<void> {
    if (!current().busy) await attempt(work, notice).catch(report);
  }

  /** Every word is stored at once. Of those that come meanwhile, the newest stands for all. */
  function store(): void {
    const storeNewest = async () => {
      const { saved, draft } = current();
      if (saved) return;
      await drafts.save(draft);
      if (draft === current().draft) change({ saved: true });
    };
    stored = stored.then(storeNewest).catch(report);
  }

  function update(patch: Partial<Pick<MailboxDraft, 'peer' | 'peerChosen' | 'title' | 'text'>>): void {
    if (!mayChange()) return;
    const { draft, replaced } = current();
    const hasNewWords = patch.title !== undefined || patch.text !== undefined;
    change({ draft: { ...draft, ...patch }, saved: false, replaced: hasNewWords ? undefined : replaced });
    store();
  }

  /** The contact who was chosen before, or the only one there is. */
  function suggestedPeer(): string {
    const [only, ...others] = letterContacts(hub);
    return socialRuntime.current().selectedPeer ?? (only && !others.length ? only.publicKey : '');
  }

  /** The draft that was being written is put away: what comes now is a new one. */
  function beginAnew(savedDrafts = current().savedDrafts, peer = suggestedPeer()): void {
    change({
      draft: emptyMailboxDraft(peer),
      edited: undefined,
      savedDrafts,
      saved: true,
      idea: undefined,
      replaced: undefined,
    });
  }

  /** The app was killed while it stored a letter: that is there and needs no draft, or nothing of it stays. */
  async function settleInterrupted(): Promise<void> {
    const letter = await drafts.interrupted();
    if (!letter) return;
    if (await findSocialLetter(hub.identity!, letter)) await drafts.finish('sent', letter.id);
    else await removeSocialLetter(hub.identity!, letter);
  }

  async function load(): Promise<void> {
    await settleInterrupted();
    const active = await drafts.load();
    const editing = await drafts.editing();
    const savedDrafts = await drafts.list();
    const edited = savedDrafts.find(({ id }) => id === editing)?.draft;
    const isBegun = hasContent(active) || edited !== undefined;
    // A quick hand may have opened a letter meanwhile. Its answer would take the place of what was begun.
    if (isBegun && (initialLetter !== undefined || current().page === 'letter')) {
      const isUnchanged = edited && sameMailboxDraft(active, edited);
      beginAnew(await drafts.finish(isUnchanged ? 'discard' : 'save', newDraftId()));
    } else {
      const { peer, peerChosen = peer !== '' } = active;
      const draft = peer ? { ...active, peerChosen } : { ...active, peer: suggestedPeer(), peerChosen: false };
      const isWaited = isBegun && current().page === 'list';
      change({ draft, edited, savedDrafts, ...(isWaited && { page: 'compose' }) });
    }
    try {
      const photos = initialLetter === undefined ? await takenMeanwhile(mailbox) : [];
      if (photos.length > 0) {
        go('compose');
        await add('image', async () => photos);
      }
    } finally {
      // Sooner, the letter could leave without them.
      change({ loaded: true, saved: true });
    }
  }

  function go(page: MailboxPage): void {
    if (!current().busy) change({ page, error: '', notice: '', idea: undefined });
  }

  async function add(kind: 'image' | 'video' | 'file', source: MediaSource): Promise<void> {
    const room = SOCIAL_MEDIA_LIMIT - current().draft.assets.length;
    if (room <= 0) return;
    await act(async () => {
      const items = await pickMailboxMedia(room, kind, source, closing.signal, error => change({ error }));
      if (items.length && isLive()) change({ draft: await addMedia(drafts, current().draft, items), saved: true });
    }, 'Добавляем вложения…');
  }

  async function send(): Promise<void> {
    const { draft } = current();
    const { peer, title, text } = draft;
    const id = newDraftId();
    await drafts.save(draft, id);
    const { conversation, media } = await packDraft(hub, drafts, draft);
    if (!isLive() || !isRecipient(peer) || hub.dialogs.get(peer)?.conversation !== conversation) return;
    // Once the letter is stored the mailbox is free again: to send it may take long.
    await new Promise<void>(resolve => {
      const onStored = () => {
        beginAnew(undefined, peer);
        drafts.finish('sent', newDraftId()).then(savedDrafts => change({ savedDrafts }), report);
        change({ page: 'list', notice: SENDING });
        const isUnderWay = ({ status }: SocialLetter) => status !== 'delivered';
        whenNoLonger(id, isUnderWay, () => current().notice === SENDING && change({ notice: '' }));
        envelopeActionSound('send');
        resolve();
      };
      conversation.letters.sendSocial({ title, text, mode }, media, onStored, id).catch(failure => {
        const error = readableNetworkError(failureText(failure));
        change({ notice: '', error });
        whenNoLonger(id, isUnsent, () => current().error === error && change({ error: '' }));
        resolve();
      });
    });
  }

  /** What is said of a letter that was just sent holds only for a while: one that couldn't be sent leaves by itself later. */
  function whenNoLonger(id: string, isSo: (letter: SocialLetter) => boolean, then: () => void): void {
    let wasThere = false;
    const unwatch = socialRuntime.watch(() => {
      const letter = socialRuntime.current().letters.find(letter => letter.id === id);
      wasThere ||= letter !== undefined;
      if (!wasThere || (letter && isSo(letter))) return;
      unwatch();
      then();
    });
    closing.signal.addEventListener('abort', unwatch);
  }

  return {
    current,
    watch: record.watch,

    /** Reads the drafts. Gives back what ends all that is under way. */
    start(): () => void {
      load().catch(report);
      return () => closing.abort();
    },

    /** Writes. Every change is stored at once. */
    update,

    go,

    /** `ref` is that of `socialLetterRef`. */
    open(ref: string): void {
      if (!current().busy) change({ selected: ref });
      go('letter');
    },

    async pick(kind: 'image' | 'video' | 'file', source: 'camera' | 'gallery' = 'gallery'): Promise<void> {
      const { page, loaded } = current();
      if (page !== 'compose' || !loaded) return;
      await add(kind, source === 'camera' ? () => takeFor(mailbox) : source);
    },

    /** Fails with what the recorder has to say: people can then try again with the same recording. */
    async attach(item: MailboxMediaItem, videoShape?: DescribedMedium['videoShape']): Promise<void> {
      const { page, loaded } = current();
      if (page !== 'compose' || !loaded || !isLive()) throw new Error(BUSY);
      await attempt(async () => {
        change({ draft: await addMedia(drafts, current().draft, [item], videoShape), saved: true });
      });
    },

    remove: (id: string) =>
      act(async () => {
        const { draft } = current();
        const next = { ...draft, assets: draft.assets.filter(asset => asset.id !== id) };
        await drafts.save(next);
        change({ draft: next, saved: true });
        await drafts.removeAsset({ id });
      }),

    read: drafts.read,

    refreshSavedDrafts: () => drafts.list().then(savedDrafts => change({ savedDrafts }), report),

    reopenDraft: (id: string) =>
      act(async () => {
        if (!current().loaded) return;
        const draft = await drafts.openSaved(id);
        change({ draft, edited: draft, saved: true, page: 'compose' });
      }),

    /** Keeps the draft among the saved ones, or drops what was changed of it. Goes on with what `nextPage` then says. */
    finishDraft: (save: boolean, nextPage: () => MailboxPage) =>
      act(async () => {
        if (save) await drafts.save(current().draft);
        beginAnew(await drafts.finish(save ? 'save' : 'discard', newDraftId()));
        change({ page: nextPage() });
      }),

    /** With `rethrow` it fails with what went wrong; else the mailbox says it. */
    toggleFavorite: (letter: SocialLetter, rethrow = false) =>
      (rethrow ? attempt : act)(async () => {
        assertLive();
        await setMailboxFavorites(hub.identity!, new Set([socialLetterRef(letter)]), !letter.favorite);
      }),

    /** Goes on with a copy of an own letter, or answers another one. Gives whether it did. */
    async copyToDraft(letter: SocialLetter): Promise<boolean> {
      const isOwnOrOpened = letter.from === 'me' || letter.openedAt !== undefined;
      if (!mayChange() || current().page !== 'letter' || letter.mode !== mode || !isOwnOrOpened) return false;
      let isCopied = false;
      await act(async () => {
        const recipient = isRecipient(letter.peer) ? letter.peer : '';
        const filled =
          letter.from === 'me'
            ? await prepareMailboxDraftCopy(hub, letter, recipient, closing.signal)
            : { draft: emptyMailboxDraft(recipient), payloads: [] };
        await drafts.replace(filled, assertLive);
        beginAnew();
        change({ draft: filled.draft, notice: '', page: 'compose' });
        isCopied = true;
      });
      return isCopied;
    },

    proposeIdea(title: string, text?: string): void {
      const idea = { title, text };
      if (!mayChange()) return;
      if (hasRoomFor(idea, current().draft)) update({ title, ...(text !== undefined && { text }) });
      else change({ idea });
    },

    applyIdea(how: 'append' | 'replace'): void {
      const { idea, draft } = current();
      const words = idea && withIdea(draft, idea, how);
      if (!words || !mayChange()) return;
      const { title, text } = draft;
      update(words);
      change({ idea: undefined, replaced: { title, text } });
    },

    cancelIdea: () => change({ idea: undefined }),

    undoIdea(): void {
      const { replaced } = current();
      if (replaced) update(replaced);
    },

    /** The letter leaves, or waits on this device until it can. */
    send: () => act(send, 'Сохраняем…'),
  };
}
