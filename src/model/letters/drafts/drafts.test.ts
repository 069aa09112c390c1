/*
 * Checks the drafts from the parsing of one draft up to whole runs of the app. The first tests
 * call the parser, the comparison and the medium files directly. The later ones go through
 * `startDrafts`, which loads the modules afresh on a given device content, so that a copy of one
 * run's device can be handed to the next as if the app had been restarted. `stored` then sums up
 * what such a run finds, and the crash tests repeat a change with its writes failing at successive
 * points.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { copyOfDevice, type DeviceContent, resetDevice } from '@/core/crypto/profile/device.fixture';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import { emptyMailboxDraft, type MailboxDraftAsset, parseMailboxDraft, sameMailboxDraft } from './mailbox-draft';
import { readMedium, writeMedium } from './medium-files';

const [account, peer] = ['a'.repeat(64), 'c'.repeat(64)];
const id = (digit: string) => digit.repeat(32);
/**
 * `more` is spread last, so a case can override any field, `kind` and `bytes` included.
 */
const photo = (digit: string, more: object = {}): MailboxDraftAsset => ({
  id: id(digit),
  name: 'sea.jpg',
  mime: 'image/jpeg',
  kind: 'image',
  bytes: 1,
  ...more,
});
const draftOf = (title: string, ...assets: MailboxDraftAsset[]) => ({ ...emptyMailboxDraft(), title, assets });

const UNREADABLE = 'Не удалось прочитать черновик.';
const TOO_MUCH = 'До 10 вложений, не более 100 МБ вместе.';
const film = { kind: 'video', mime: 'video/mp4' };
const MB = 2 ** 20;
const MEDIUM = `${files.documents}medium`;

// The message tells which check refused. Ten photos of 10 MB make exactly 100 MB and pass; an
// eleventh photo breaks the count and is unreadable, while six of 18 MB pass one by one and fail
// only by their sum of 108 MB.
test.each<[object, string?]>([
  [{ peer, text: 'a'.repeat(4000) }],
  [{ title: 'a'.repeat(81) }, UNREADABLE],
  [{ peer: 'somebody' }, UNREADABLE],
  [{ version: 2 }, UNREADABLE],
  [{ assets: [...'0123456789'].map(digit => photo(digit, { bytes: 10 * MB })) }],
  [{ assets: [...'0123456789a'].map(digit => photo(digit)) }, UNREADABLE],
  [{ assets: [...'012345'].map(digit => photo(digit, { bytes: 18 * MB })) }, TOO_MUCH],
  [{ assets: [photo('1'), photo('1')] }, UNREADABLE],
  [{ assets: [photo('1', { ...film, bytes: 100 * MB, videoShape: 'original' })] }],
  [{ assets: [photo('1', { ...film, bytes: 21 * MB, videoShape: 'round' })] }, UNREADABLE],
  [{ assets: [photo('1', { videoShape: 'round' })] }, UNREADABLE],
  [{ assets: [photo('1', { duration: 0 })] }, UNREADABLE],
  [{ assets: [photo('1', { preview: 'data:,' })] }, 'Неверное превью вложения.'],
])('a stored draft is looked at before it is used (%#)', (more, failure) => {
  const draft = { ...emptyMailboxDraft(), ...more };
  if (failure) expect(() => parseMailboxDraft(draft)).toThrow(failure);
  else expect(parseMailboxDraft(draft)).toEqual(draft);
});

test('a recipient who was only proposed makes no difference between drafts', () => {
  // Without `peerChosen` a draft that names a peer counts as chosen. So `old` equals the same
  // draft with true, and differs from the one where the peer is merely proposed.
  const { peerChosen: _, ...old } = emptyMailboxDraft(peer);
  expect(sameMailboxDraft(emptyMailboxDraft(peer), emptyMailboxDraft())).toBe(true);
  expect(sameMailboxDraft(old, { ...old, peerChosen: true })).toBe(true);
  expect(sameMailboxDraft(old, emptyMailboxDraft(peer))).toBe(false);
  expect(sameMailboxDraft(draftOf('', photo('1')), draftOf('', photo('2')))).toBe(false);
});

// 3 * 2 ** 18 bytes fill exactly one piece, and one byte more starts a second. As a piece is a
// multiple of three bytes, no padding falls between pieces and the file equals the base64 of the
// whole.
test.each([0, 3 * 2 ** 18, 3 * 2 ** 18 + 1])('a medium of %i bytes lies in its file as base64', async bytes => {
  const content = new Uint8Array(randomBytes(bytes));
  await writeMedium(MEDIUM, content);
  // Compared to a boolean, so that a failure doesn't print a million characters.
  expect((await files.readText(MEDIUM)) === Buffer.from(content).toString('base64')).toBe(true);
  expect(Buffer.compare(await readMedium(MEDIUM, { bytes }), content)).toBe(0);
});

test('a medium that is missing, or not as long as its draft says, is refused', async () => {
  // The missing file has to come first, because the later texts stay in place. One byte needs four
  // characters: 'AQ=' is too short, 'AQI=' has the right length but holds two bytes, and 'A!=='
  // isn't base64.
  for (const text of [undefined, 'AQ=', 'AQI=', 'A!==']) {
    if (text) await files.write(MEDIUM, text);
    await expect(readMedium(MEDIUM, photo('1'))).rejects.toThrow('Не удалось прочитать вложение черновика.');
  }
});

type Mailbox = 'support' | 'together';

/** The drafts as an app finds them that has just started on a device with this content. */
async function startDrafts(mailbox: Mailbox, content: DeviceContent) {
  // Must precede the imports below: the sets `tidied` and `begun` live in the repository's module
  // and would otherwise survive the restart. The fixture is imported again too, so that the
  // content goes into the device that the new modules use.
  vi.resetModules();
  const device = await import('@/core/crypto/profile/device.fixture');
  device.resetDevice(content);
  const { supportDraftRepository } = await import('./draft-repository');
  const { draftStores, clearDraftsOwner } = await import('./draft-stores');
  const drafts = supportDraftRepository(draftStores[mailbox], account);
  // The fields are awaited in this order, so the first `load` has tidied the folder before the
  // media are listed. The pattern takes file names that end in 32 hex digits and thereby skips
  // index files.
  const stored = async () => ({
    active: (await drafts.load()).title,
    editing: await drafts.editing(),
    saved: (await drafts.list()).map(({ draft }) => draft.title),
    media: [...device.device.files.keys()].flatMap(uri => /[0-9a-f]{32}$/.exec(uri) ?? []),
  });
  return { drafts, stored, clearDraftsOwner, ...device };
}
type Drafts = Awaited<ReturnType<typeof startDrafts>>['drafts'];

let empty: DeviceContent;
beforeEach(() => {
  resetDevice();
  empty = copyOfDevice();
});

const payloads = [Uint8Array.of(1)];
const wanted = () => {};
const filled = { draft: draftOf('A copy', photo('3')), payloads };

// The object names just the fields that change; the test lays it over the state before. A draft
// put aside keeps its medium, so that row lists no media, whereas a discarded one leaves only the
// photo of 'Old'.
test.each<[string, (drafts: Drafts) => Promise<unknown>, object]>([
  ['a word more', drafts => drafts.save(draftOf('Dear Boris', photo('1'))), { active: 'Dear Boris' }],
  ['put aside', drafts => drafts.finish('save', id('e')), { active: '', saved: ['Dear', 'Old'] }],
  ['thrown away', drafts => drafts.finish('discard', id('e')), { active: '', media: [id('2')] }],
  ['sent', drafts => drafts.finish('sent', id('e')), { active: '', media: [id('2')] }],
  ['replaced', drafts => drafts.replace(filled, wanted), { active: 'A copy', media: [id('2'), id('3')] }],
  [
    'joined by a copy',
    drafts => drafts.saveCopy(id('f'), filled, wanted),
    { saved: ['A copy', 'Old'], media: [id('1'), id('2'), id('3')] },
  ],
])('a draft that is %s is there as it was or as it is now, whichever write is the last', async (_, change, after) => {
  for (const mailbox of ['support', 'together'] as const) {
    const { drafts, stored, copyOfDevice: copy } = await startDrafts(mailbox, empty);
    for (const [asset, title, end] of [
      [photo('2'), 'Old', true],
      [photo('1'), 'Dear', false],
    ] as const) {
      // The medium goes in before the draft that names it, and both fall into the same run: the
      // tidying at a later start would remove a file that no draft uses.
      await drafts.add(asset, Uint8Array.of(1));
      await drafts.save(draftOf(title, asset));
      if (end) await drafts.finish('save', id('d'));
    }
    const before = await stored();
    expect(before).toEqual({ active: 'Dear', saved: ['Old'], media: [id('2'), id('1')] });
    const content = copy();
    const outcomes = new Set<string>();
    // `tries` is set anew in each round, and the loop ends once `landed` has passed it.
    for (let landed = 0, tries = 0; landed <= tries; landed++) {
      const app = await startDrafts(mailbox, content);
      // The first turn of a run does the tidying. It is taken here, so that it is over before
      // writes begin to fail.
      await app.drafts.load();
      tries = await app.withFailingWrite(landed, 'killed', () => change(app.drafts));
      // Another start on what was left behind. Its tidying removes media whose draft was never
      // stored, or whose removal was cut off.
      const next = await startDrafts(mailbox, app.copyOfDevice());
      const { media, ...rest } = await next.stored();
      outcomes.add(JSON.stringify({ ...rest, media: media.sort() }));
    }
    const expected = [before, { ...before, ...after }].map(({ media, ...rest }) =>
      JSON.stringify({ ...rest, media: [...media].sort() }),
    );
    // A set keeps the order of insertion, so this also proves that the old state comes first, the
    // new one follows, and no third one is ever seen.
    expect([...outcomes]).toEqual(expected);
  }
});

test('once its letter has left, nothing is left of the last draft', async () => {
  const { drafts, copyOfDevice: copy } = await startDrafts('support', empty);
  await drafts.add(photo('1'), Uint8Array.of(1));
  await drafts.save(draftOf('Dear', photo('1')));
  const content = copy();
  // With no draft left the whole entry is removed, so the next start must clear the folder on the
  // strength of an empty state.
  for (let landed = 0, tries = 0; landed <= tries; landed++) {
    const app = await startDrafts('support', content);
    tries = await app.withFailingWrite(landed, 'killed', () => app.drafts.finish('sent', id('e')));
    const next = await startDrafts('support', app.copyOfDevice());
    const { title } = await next.drafts.load();
    expect(next.device.files.size).toBe(title ? 1 : 0);
  }
});

test('a saved draft is written on where it lies, and only one at a time', async () => {
  const { drafts, stored } = await startDrafts('support', empty);
  await drafts.save(draftOf('Old'));
  await drafts.finish('save', id('d'));
  // A proposed peer is no content, so this draft doesn't keep a saved one from being opened.
  await drafts.save(emptyMailboxDraft(peer));
  expect((await drafts.openSaved(id('d'))).title).toBe('Old');
  await expect(drafts.openSaved(id('d'))).rejects.toThrow(UNREADABLE);
  await drafts.save(draftOf('Newer'));
  expect(await stored()).toMatchObject({ active: 'Newer', editing: id('d'), saved: ['Old'] });
  // The draft returns under the id it was opened from; the id passed in is for first-time saves.
  expect(await drafts.finish('save', id('e'))).toMatchObject([{ id: id('d'), draft: { title: 'Newer' } }]);
});

test('what is no longer wanted is not stored, and a copy is stored once', async () => {
  const { drafts, stored } = await startDrafts('together', empty);
  const unwanted = () => {
    throw new Error('Another profile');
  };
  await expect(drafts.replace(filled, unwanted)).rejects.toThrow('Another profile');
  await drafts.saveCopy(id('f'), filled, wanted);
  // The id is taken, so the call returns before photo 4 is written.
  await drafts.saveCopy(id('f'), { draft: draftOf('Again', photo('4')), payloads }, wanted);
  expect(await stored()).toEqual({ active: '', saved: ['A copy'], media: [id('3')] });
});

test('drafts of earlier versions are found, and a deleted account leaves none', async () => {
  const { drafts, stored, device, copyOfDevice: copy } = await startDrafts('support', empty);
  const entry = `rivu.support-draft.v1:${account}`;
  // A bare draft of version 1, without the state around it, is read as the active one.
  device.disk.set(entry, JSON.stringify(draftOf('Long ago')));
  expect(await stored()).toMatchObject({ active: 'Long ago', saved: [] });
  await drafts.saveCopy(id('f'), filled, wanted);

  const folder = [...device.files.keys()][0]!.replace(/[^/]+$/, '');
  const content = new TextEncoder().encode(device.disk.get(entry));
  // Rebuilds the older layout: the text lies in a file among the media, and the entry holds just
  // its name. The tidying spares that file as long as the entry names it.
  device.files.set(`${folder}index-a.json`, { content, modified: 0 });
  device.disk.set(entry, 'index-a.json');
  const app = await startDrafts('support', copy());
  expect(await app.stored()).toMatchObject({ active: 'Long ago', saved: ['A copy'] });
  await app.drafts.save(draftOf('Now'));
  const next = await startDrafts('support', app.copyOfDevice());
  expect(await next.stored()).toMatchObject({ active: 'Now', saved: ['A copy'] });
  // Saving put the text back into the entry, so this start removed the index file and photo 3
  // remains.
  expect(next.device.files.size).toBe(1);
  await next.clearDraftsOwner(account);
  expect(next.device.files.size).toBe(0);
  expect(await next.stored()).toMatchObject({ active: '', saved: [] });
});
