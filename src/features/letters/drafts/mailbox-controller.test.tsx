/*
 * Runs the real mailbox controller against a fixture device, with the picker and the sending of
 * letters replaced. Most tests open a mailbox, write in it, and then look at its state, at the
 * payload files left on the device, or at what a second mailbox reads after the first was closed.
 * A new controller on the same device stands for a restart of the app. `sendSocial` plays the
 * conversation: by calling its `onStored` argument or not, and by throwing or not, a test decides
 * how far a letter gets.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeSocial } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { LetterMedia } from '@/chat/personal/sending/outgoing-letters';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { contactBook } from '@/model/contacts/contact-book';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { emptyMailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { saveSocialLetter } from '@/model/letters/letter-store';
import { letter, peer } from '@/model/letters/letters.fixture';
import { socialLetterRef } from '@/model/letters/social-letter';
import type { PickedMedia } from '@/platform/media-picker';
import { takenMeanwhile } from '@/screens/media/picking/camera-app';
import { createMailboxController } from './mailbox-controller';
import { useMailbox } from './use-mailbox';

// `spy` keeps the real functions, so a test can replace a single call of `takenMeanwhile` and
// leave the others as they are.
vi.mock('@/screens/media/picking/camera-app', { spy: true });
// Gives the same `photo` for each thing taken, so only the number of items from the source
// matters.
vi.mock('./pickers', () => ({
  pickMailboxMedia: async (_room: number, _kind: string, take: () => Promise<unknown[]>) =>
    (await take()).map(() => photo),
}));

const photo = { name: '../sea.jpg', mime: 'image/jpeg', data: Uint8Array.of(1, 2) };
const fileGone = Object.assign(new Error('The requested file could not be read.'), { code: 0 });
const FAILED = 'Не получилось. Попробуйте ещё раз.';
const sendSocial = vi.fn();
let hub: Messenger;
let endWatch: () => void;

beforeEach(async () => {
  resetDevice();
  sendSocial.mockReset();
  const identity = await openProfile();
  await storeContacts(identity, [person('c')]);
  endWatch = contactBook.watch(() => {});
  await contactBook.refresh();
  // The conversation has to stay the same object: sending gives up when the dialog holds another
  // one after the draft was packed.
  const dialogs = new Map([[peer, { initialized: true, conversation: { letters: { sendSocial } } }]]);
  hub = { identity, publicKey: identity.publicKey, blocked: new Set(), dialogs, closed: false } as unknown as Messenger;
});
afterEach(() => endWatch());

async function openMailbox(initialLetter?: string) {
  const mailbox = createMailboxController(hub, 'support', initialLetter);
  const close = mailbox.start();
  // `loaded` comes last, after the drafts were read and photos taken meanwhile were added. Before
  // that the controller ignores changes.
  await vi.waitFor(() => expect(mailbox.current().loaded).toBe(true));
  return { ...mailbox, close, isSaved: () => vi.waitFor(() => expect(mailbox.current().saved).toBe(true)) };
}

/**
 * Counts media payloads by their names, which end in the 32 hex digits of `newDraftId`.
 */
const payloads = () => [...device.files.keys()].filter(uri => /[0-9a-f]{32}$/.test(uri)).length;

test('a letter that was begun is written on after a start, and makes room for one that is to be read', async () => {
  const first = await openMailbox();
  expect(first.current()).toMatchObject({ page: 'list', draft: { peer, peerChosen: false } });
  first.go('compose');
  for (const text of ['The', 'The sun', 'The sun shines']) first.update({ text });
  await first.isSaved();
  await first.attach(photo);
  first.close();

  const second = await openMailbox();
  const draft = { text: 'The sun shines', assets: [{ name: '.._sea.jpg', kind: 'image' }] };
  expect(second.current()).toMatchObject({ page: 'compose', draft });
  second.close();

  // With a letter to show first, the begun draft moves to the saved ones and an empty one takes
  // its place.
  const third = await openMailbox(socialLetterRef(letter('1')));
  expect(third.current()).toMatchObject({ page: 'letter', draft: { text: '' }, savedDrafts: [{ draft }] });
  await third.reopenDraft(third.current().savedDrafts[0]!.id);
  expect(third.current()).toMatchObject({ page: 'compose', draft });
  // Dropping the changes of a reopened draft must leave the saved one and its photo: one draft,
  // one payload.
  await third.finishDraft(false, () => 'list');
  expect([third.current().savedDrafts.length, payloads()]).toEqual([1, 1]);
});

test('whoever answers a letter that they opened before the drafts were read keeps the one that they had begun', async () => {
  const first = await openMailbox();
  first.update({ text: 'The sun shines' });
  await first.isSaved();
  first.close();

  const second = createMailboxController(hub, 'support');
  second.start();
  const received = letter('2', { from: 'peer', openedAt: 1 });
  // `start` isn't awaited, so the letter is open before the drafts are read. `load` then finds the
  // page `letter` and saves what was begun instead of showing it.
  second.open(socialLetterRef(received));
  await vi.waitFor(() => expect(second.current().loaded).toBe(true));
  expect(await second.copyToDraft(received)).toBe(true);
  const kept = (await openMailbox(socialLetterRef(received))).current().savedDrafts;
  expect(kept).toMatchObject([{ draft: { text: 'The sun shines' } }]);
});

test('nothing becomes of a letter before it has the photo that was taken while the app was gone', async () => {
  const first = await openMailbox();
  first.update({ title: 'Rain', text: 'Stay in.', peer, peerChosen: true });
  await first.isSaved();
  first.close();

  // Resolved by hand, this holds `load` between showing the draft and opening it for changes.
  let find = (_photos: PickedMedia[]) => {};
  const search = new Promise<PickedMedia[]>(resolve => {
    find = resolve;
  });
  vi.mocked(takenMeanwhile).mockReturnValueOnce(search);
  const second = createMailboxController(hub, 'support');
  second.start();
  await vi.waitFor(() => expect(second.current()).toMatchObject({ draft: { title: 'Rain' }, page: 'compose' }));
  expect(second.current().loaded).toBe(false);
  find([{ uri: 'file:///photo.jpg', name: 'photo.jpg' }]);
  await vi.waitFor(() => expect(second.current().loaded).toBe(true));
  expect(second.current().draft.assets).toHaveLength(1);

  // The search fails after the draft was shown: the words stay, the mailbox opens all the same,
  // and the failure is reported.
  vi.mocked(takenMeanwhile).mockRejectedValueOnce(fileGone);
  expect((await openMailbox()).current()).toMatchObject({ draft: { title: 'Rain' }, error: FAILED });
});

// Each row gives the name, whether the letter gets stored, how sending fails, the state expected,
// and the number of payloads left. Storing is what decides over the draft: once stored, a letter
// that fails to leave still frees the mailbox and its payload, while one that can't be stored
// stays on the preview with its photo.
test.each([
  [
    'leaves',
    true,
    undefined,
    { page: 'list', notice: 'Конверт сохранён. Отправляем близкому человеку…', error: '' },
    0,
  ],
  ['is stored, and can’t leave yet', true, new Error('No way'), { page: 'list', notice: '', error: 'No way' }, 0],
  ['can’t be stored', false, fileGone, { page: 'preview', notice: '', error: FAILED, draft: { title: 'Rain' } }, 1],
])('a letter that %s', async (_, isStored, failure, state, left) => {
  sendSocial.mockImplementation(async (_content, _media: LetterMedia, onStored: () => void) => {
    if (isStored) onStored();
    if (failure) throw failure;
  });
  const mailbox = await openMailbox();
  mailbox.go('compose');
  mailbox.update({ title: 'Rain', peer, peerChosen: true });
  await mailbox.attach(photo);
  mailbox.go('preview');
  await mailbox.send();
  const [content, media] = sendSocial.mock.calls[0]!;
  expect([content, [...media.attachment.bytes]]).toEqual([{ title: 'Rain', text: '', mode: 'support' }, [1, 2]]);
  await vi.waitFor(() => expect(mailbox.current()).toMatchObject({ ...state, busy: false }));
  // Waited for, because `send` doesn't wait until the finished draft is cleared away.
  await vi.waitFor(() => expect(payloads()).toBe(left));
});

test('that a letter couldn’t leave is said until it has left', async () => {
  sendSocial.mockImplementation(async (_content, _media, onStored: () => void) => {
    onStored();
    throw new Error('No way');
  });
  const mailbox = await openMailbox();
  mailbox.update({ title: 'Rain', text: 'Stay in.', peer, peerChosen: true });
  await mailbox.send();
  // The fourth argument is the id under which the letter is sent. The message is tied to it, and
  // goes only after a letter with this id has been seen.
  const sent = letter('1', { id: sendSocial.mock.calls[0]![3], status: 'pending' });
  changeSocial({ letters: [sent] });
  expect(mailbox.current().error).toBe('No way');
  changeSocial({ letters: [{ ...sent, status: 'queued' }] });
  expect(mailbox.current().error).toBe('');
});

test('that a letter is on its way is said until it has arrived', async () => {
  sendSocial.mockImplementation(async (_content, _media, onStored: () => void) => onStored());
  const mailbox = await openMailbox();
  mailbox.update({ title: 'Rain', text: 'Stay in.', peer, peerChosen: true });
  await mailbox.send();
  const sent = letter('1', { id: sendSocial.mock.calls[0]![3], status: 'pending' });
  // The notice outlasts `queued`, unlike the error in the test above, which ends there.
  for (const [status, notice] of [
    ['pending', /^Конверт сохранён/],
    ['queued', /^Конверт сохранён/],
    ['delivered', /^$/],
  ] as const) {
    changeSocial({ letters: [{ ...sent, status }] });
    expect(mailbox.current().notice).toMatch(notice);
  }
});

test.each([true, false])('after a kill a letter is sent, or lies among the drafts: never both (%s)', async isStored => {
  const { publicKey } = hub;
  const sent = letter('7');
  // A part stored under the letter's id before the kill. It must stay with a stored letter and go
  // with one that was not.
  const part = `file:${publicKey}:${peer}:me:${sent.id}:part:0`;
  await attachmentBlobs.set(part, 'a part');
  if (isStored) await saveSocialLetter(hub.identity!, sent);
  const active = { ...emptyMailboxDraft(peer), title: 'Rain' };
  // The state a kill leaves behind: the draft is still active, and `sending` names the letter it
  // was to become.
  device.disk.set(
    `rivu.support-draft.v1:${publicKey}`,
    JSON.stringify({ version: 2, saved: [], active, sending: sent.id }),
  );
  const { current } = await openMailbox();
  expect([current().draft.title, await attachmentBlobs.get(part)]).toEqual(isStored ? ['', 'a part'] : ['Rain', null]);
});

test('an own letter is written on as a copy, and one that was opened is answered with an empty one', async () => {
  const mailbox = await openMailbox(socialLetterRef(letter('1')));
  // A received letter that wasn't opened is refused before anything is touched, so the next call
  // starts from the same page.
  expect(await mailbox.copyToDraft(letter('2', { from: 'peer' }))).toBe(false);
  expect(await mailbox.copyToDraft(letter('1'))).toBe(true);
  await mailbox.isSaved();
  mailbox.close();
  const next = await openMailbox();
  expect(next.current()).toMatchObject({ page: 'compose', draft: { peer, peerChosen: true, title: 'For you' } });
  // Copying works from the page `letter` alone, and the restart has led to `compose`.
  next.go('letter');
  expect(await next.copyToDraft(letter('2', { from: 'peer', openedAt: 1 }))).toBe(true);
  expect(next.current()).toMatchObject({ page: 'compose', draft: emptyMailboxDraft(peer) });
});

test('a letter to somebody who leaves meanwhile asks for another recipient', async () => {
  const { result, unmount } = renderHook(() => useMailbox(hub));
  await waitFor(() => expect(result.current).toMatchObject({ loaded: true, draft: { peer } }));
  // The only contact goes, so there is nobody left to suggest and the recipient becomes empty.
  await storeContacts(hub.identity!, []);
  await act(() => contactBook.refresh());
  expect(result.current.draft.peer).toBe('');
  unmount();
});

test('what is too much for a letter leaves the draft as it was', async () => {
  const mailbox = await openMailbox();
  mailbox.go('compose');
  // Ten fit. The eleventh is refused before its bytes are stored, so the payloads stay at ten too.
  for (let count = 0; count < 10; count++) await mailbox.attach(photo);
  await expect(mailbox.attach(photo)).rejects.toThrow('До 10 вложений, не более 100 МБ вместе.');
  expect([mailbox.current().draft.assets.length, payloads()]).toEqual([10, 10]);
});

test('an idea asks before it touches own words, and can be taken back', async () => {
  const mailbox = await openMailbox();
  const words = () => [mailbox.current().draft.title, mailbox.current().draft.text];
  // Title and text are both empty, so the idea goes in without asking.
  mailbox.proposeIdea('Rain', 'Stay in.');
  expect(words()).toEqual(['Rain', 'Stay in.']);
  mailbox.proposeIdea('Sun', 'Go out.');
  expect([words(), mailbox.current().idea?.title]).toEqual([['Rain', 'Stay in.'], 'Sun']);
  // The title that was written stays, and only the text grows.
  mailbox.applyIdea('append');
  expect(words()).toEqual(['Rain', 'Stay in.\n\nGo out.']);
  mailbox.undoIdea();
  expect(words()).toEqual(['Rain', 'Stay in.']);
  // An idea without a text appends its title: 3999 characters, two line breaks and `Sun` make
  // 4004, which is too long. Nothing is written then, and the idea goes on waiting.
  mailbox.update({ text: 'a'.repeat(3999) });
  mailbox.proposeIdea('Sun');
  mailbox.applyIdea('append');
  expect([words()[1]!.length, mailbox.current().idea?.title]).toEqual([3999, 'Sun']);
  // Replacing with such an idea changes the title alone, so the 3999 characters stay and fit.
  mailbox.applyIdea('replace');
  expect([words()[0], words()[1]!.length]).toEqual(['Sun', 3999]);
});
