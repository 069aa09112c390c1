import { createKeptRecord } from '@/basics/use-part';
import { prepareMailboxDraftCopy } from '@/chat/letters/copy-letter';
import { socialRuntime } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { supportDraftRepository } from '@/model/letters/drafts/draft-repository';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import { emptyMailboxDraft, sameMailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { setMailboxFavorites } from '@/model/letters/letter-store';
import type { DescribedMedium } from '@/model/letters/social-bundle';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { takeFor, takenMeanwhile } from '@/screens/media/picking/camera-app';
import { isLetterContact, letterContacts } from '../runtime/use-letter-contacts';
import { readBegunLetter } from './begun-letter';
import { newDraftId } from './draft-media';
import { createIdeaChoice } from './idea-choice';
import { createLetterMedia } from './letter-media';
import { createLetterSending } from './letter-sending';
import { BUSY, createMailboxWork } from './mailbox-work';
import type { MailboxMediaItem } from './pickers';
import { createWrittenLetter, type WrittenPatch } from './written-letter';

type MailboxPage = 'list' | 'letter' | 'compose' | 'preview';

type Place = {
  readonly page: MailboxPage;
  /** The open letter, by its `socialLetterRef`. */
  readonly selected: string | undefined;
};

/** One open mailbox: its page, the letter that is being written, and the saved drafts. `initialLetter` is shown first. */
export function createMailboxController(hub: Messenger, mode: SocialLetter['mode'], initialLetter?: string) {
  const name = `${hub.publicKey}:${mode}`;
  const drafts = supportDraftRepository(draftStores[mode], hub.publicKey!);
  const closing = new AbortController();
  const { signal } = closing;
  const isLive = () => !signal.aborted && !hub.closed;
  const assertLive = () => {
    if (!isLive()) throw new Error('Профиль изменился.');
  };

  const place = createKeptRecord<Place>({
    page: initialLetter === undefined ? 'list' : 'letter',
    selected: initialLetter,
  });
  const work = createMailboxWork(() => written.settled());
  const written = createWrittenLetter(drafts, work.report);
  const ideas = createIdeaChoice(() => (mayChange() ? written.current().draft : undefined), write);
  const desk = { hub, mode, drafts, written, work, signal, isLive };
  const media = createLetterMedia(desk);
  const send = createLetterSending(desk, peer => {
    beginAnew(undefined, peer);
    drafts.finish('sent', newDraftId()).then(written.list, work.report);
    show('list');
  });

  const read = () => ({ ...place.current(), ...written.current(), ...ideas.current(), ...work.current() });
  const all = createKeptRecord(read());
  for (const part of [place, written, ideas, work]) {
    part.watch(() => {
      all.put(read());
      all.notify();
    });
  }

  const mayChange = () => written.current().loaded && !work.current().busy;

  function show(page: MailboxPage, selected = place.current().selected): void {
    place.put({ page, selected });
    place.notify();
  }

  function go(page: MailboxPage, selected?: string): void {
    if (work.current().busy) return;
    show(page, selected);
    work.hush();
    ideas.cancel();
  }

  function write(patch: WrittenPatch): void {
    if (!mayChange()) return;
    written.write(patch);
    if (patch.title !== undefined || patch.text !== undefined) ideas.forgetReplaced();
  }

  function beginAnew(savedDrafts = written.current().savedDrafts, peer = suggestedPeer(hub)): void {
    written.beginAnew(peer, savedDrafts);
    ideas.reset();
  }

  async function load(): Promise<void> {
    const { draft, edited, savedDrafts, isBegun } = await readBegunLetter(hub, drafts);
    // A quick hand may have opened a letter meanwhile. Its answer would take the place of what was begun.
    if (isBegun && (initialLetter !== undefined || place.current().page === 'letter')) {
      const isUnchanged = edited && sameMailboxDraft(draft, edited);
      beginAnew(await drafts.finish(isUnchanged ? 'discard' : 'save', newDraftId()));
    } else {
      const { peer, peerChosen = peer !== '' } = draft;
      const recipient = peer ? { peer, peerChosen } : { peer: suggestedPeer(hub), peerChosen: false };
      written.goOn({ ...draft, ...recipient }, edited, savedDrafts);
      if (isBegun && place.current().page === 'list') show('compose');
    }
    try {
      const photos = initialLetter === undefined ? await takenMeanwhile(name) : [];
      if (photos.length > 0) {
        go('compose');
        await media.pick('image', async () => photos);
      }
    } finally {
      // Sooner, the letter could leave without them.
      written.open();
    }
  }

  return {
    current: all.current,
    watch: all.watch,

    /** Reads the drafts. Gives back what ends all that is under way. */
    start(): () => void {
      load().catch(work.report);
      return () => closing.abort();
    },

    /** Writes. Every change is stored at once. */
    update: write,

    go: (page: MailboxPage) => go(page),

    /** `ref` is that of `socialLetterRef`. */
    open: (ref: string) => go('letter', ref),

    async pick(kind: 'image' | 'video' | 'file', source: 'camera' | 'gallery' = 'gallery'): Promise<void> {
      if (place.current().page !== 'compose' || !written.current().loaded) return;
      await media.pick(kind, source === 'camera' ? () => takeFor(name) : source);
    },

    /** Fails with what the recorder has to say: people can then try again with the same recording. */
    async attach(item: MailboxMediaItem, videoShape?: DescribedMedium['videoShape']): Promise<void> {
      if (place.current().page !== 'compose' || !written.current().loaded || !isLive()) throw new Error(BUSY);
      await media.attach(item, videoShape);
    },

    remove: media.remove,
    read: media.read,

    refreshSavedDrafts: () => drafts.list().then(written.list, work.report),

    reopenDraft: (id: string) =>
      work.act(async () => {
        if (!written.current().loaded) return;
        const draft = await drafts.openSaved(id);
        written.goOn(draft, draft);
        show('compose');
      }),

    /** Keeps the draft among the saved ones, or drops what was changed of it. Goes on with what `nextPage` then says. */
    finishDraft: (save: boolean, nextPage: () => MailboxPage) =>
      work.act(async () => {
        if (save) await drafts.save(written.current().draft);
        beginAnew(await drafts.finish(save ? 'save' : 'discard', newDraftId()));
        show(nextPage());
      }),

    /** With `rethrow` it fails with what went wrong; else the mailbox says it. */
    toggleFavorite: (letter: SocialLetter, rethrow = false) =>
      (rethrow ? work.attempt : work.act)(async () => {
        assertLive();
        await setMailboxFavorites(hub.identity!, new Set([socialLetterRef(letter)]), !letter.favorite);
      }),

    /** Goes on with a copy of an own letter, or answers another one. Gives whether it did. */
    async copyToDraft(letter: SocialLetter): Promise<boolean> {
      const isOwnOrOpened = letter.from === 'me' || letter.openedAt !== undefined;
      if (!mayChange() || place.current().page !== 'letter' || letter.mode !== mode || !isOwnOrOpened) return false;
      let isCopied = false;
      await work.act(async () => {
        const recipient = isLetterContact(hub, letter.peer) ? letter.peer : '';
        const isOwn = letter.from === 'me';
        const answer = { draft: emptyMailboxDraft(recipient), payloads: [] };
        const filled = isOwn ? await prepareMailboxDraftCopy(hub, letter, recipient, signal) : answer;
        await drafts.replace(filled, assertLive);
        beginAnew();
        written.goOn(filled.draft);
        work.hush();
        show('compose');
        isCopied = true;
      });
      return isCopied;
    },

    proposeIdea: ideas.propose,
    applyIdea: ideas.apply,
    cancelIdea: ideas.cancel,
    undoIdea: ideas.undo,

    /** The letter leaves, or waits on this device until it can. */
    send,
  };
}

/** The contact who was chosen before, or the only one there is. */
function suggestedPeer(hub: Messenger): string {
  const [only, ...others] = letterContacts(hub);
  return socialRuntime.current().selectedPeer ?? (only && !others.length ? only.publicKey : '');
}
