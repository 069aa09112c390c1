import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { readableStorageError, STORAGE_FULL_NOTICE } from '@/core/i18n/readable-errors';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

type Device = {
  keyValueStore: typeof import('@/platform/key-value-store').keyValueStore;
  secrets: typeof import('@/platform/secrets').secrets;
  files: typeof import('@/platform/files').files;
  singleTab: typeof import('@/platform/single-tab').singleTab;
  blobs: import('@/native/media-module').BlobStoreModule;
  table: import('@/native/stand-ins/blob-table').BlobTable;
};
declare const device: Device;

const loadDevice = (page: Page) =>
  loadModules(
    page,
    'device',
    `export { keyValueStore } from '@/platform/key-value-store';
    export { secrets } from '@/platform/secrets';
    export { files } from '@/platform/files';
    export { singleTab } from '@/platform/single-tab';
    export { blobStoreStandIn as blobs } from '@/native/stand-ins/blob-store';
    export { blobTable as table } from '@/native/stand-ins/blob-table';`,
  );

browserTest('what the device keeps is the same after a new start', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const address = await anna.evaluate(async () => {
    await device.keyValueStore.multiSet([
      ['long', 'я'.repeat(20_000_000)],
      ['gone', '1'],
    ]);
    await device.keyValueStore.multiRemove(['gone']);
    await device.secrets.set('session', 'тайна', 'after-first-unlock');
    await device.blobs.localBlobRemove('voice', 'heard');
    // A folder can be deleted while something in it is written, as on a phone.
    const gone = `${device.files.documents}gone`;
    await Promise.all([device.files.write(`${gone}/1`, new Uint8Array(5_000_000)), device.files.remove(gone)]);
    await device.files.write(`${device.files.documents}a/${encodeURIComponent('отчёт 50%?.txt')}`, 'текст');
    await device.files.append(
      `${device.files.documents}a/${encodeURIComponent('отчёт 50%?.txt')}`,
      new Uint8Array([33]),
    );
    return await device.files.list(`${device.files.documents}a/`);
  });
  await anna.reload();
  await loadDevice(anna);
  const kept = await anna.evaluate(async () => ({
    keys: await device.keyValueStore.getAllKeys(),
    long: (await device.keyValueStore.getItem('long'))?.length,
    secret: await device.secrets.get('session'),
    blob: await device.blobs.localBlobImport('voice', 'heard', 'old'),
    folders: (await device.files.list(device.files.documents)).map(({ name }) => name),
    files: await device.files.list(`${device.files.documents}a`),
    text: await device.files.readText(`${device.files.documents}a/отчёт 50%?.txt`),
  }));
  expect(kept).toEqual({
    keys: ['long'],
    long: 20_000_000,
    secret: 'тайна',
    blob: { kind: 'removed' },
    folders: ['a'],
    files: address,
    text: 'текст!',
  });
});

browserTest('a change that rests on another text is refused whole, and both tabs hear of each', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  const other = await anna.context().newPage();
  await other.goto(BARE_PAGE.path);
  for (const tab of [anna, other]) await loadDevice(tab);
  const listInOther = () => other.evaluate(() => device.keyValueStore.getItem('list'));
  await other.evaluate(() => device.keyValueStore.watch(keys => (document.title += keys.length)));
  expect(await listInOther()).toBe(null);
  const seen = await anna.evaluate(async () => {
    const { keyValueStore: store } = device;
    const told: string[] = [];
    store.watch(keys => told.push(...keys));
    // Long texts lie in pieces.
    const long = (text: string) => text.repeat(70_000);
    const replace = (text: string, before: string | null) =>
      store.write(
        [
          ['list', text],
          ['page 1', text === long('1') ? text : null],
        ],
        ['list', before],
      );
    const results = [await replace(long('1'), null), await replace('2', null), await replace(long('2'), long('0'))];
    const kept = (await store.multiGet(['list', 'page 1'])).map(([key, text]) => [key, text === long('1')]);
    const last = await replace('3', long('1'));
    await store.flush();
    const { table } = device;
    await table.change('secure-engine', 'head', () => ({ write: 'old', answer: undefined }));
    const change = (text: string, known: string) =>
      table.write(
        'secure-engine',
        [
          ['head', text],
          ['more', text],
        ],
        ['head', known],
      );
    const changes = [await change('a', 'other'), await change('b', 'old'), await table.get('secure-engine', 'more')];
    const request = indexedDB.open('rivu-store');
    await new Promise(done => (request.onsuccess = done));
    const all = request.result.transaction('values').objectStore('values').getAllKeys();
    await new Promise(done => (all.onsuccess = done));
    return { results, kept, last, changes, onDisk: all.result, told: told.length };
  });
  expect(seen).toEqual({
    results: [true, false, false],
    kept: [
      ['list', true],
      ['page 1', true],
    ],
    last: true,
    changes: [false, true, 'b'],
    onDisk: ['list', []],
    told: 8,
  });
  await expect.poll(() => other.title()).toBe('2222');
  expect(await listInOther()).toBe('3');
});

browserTest('what is read beside changes is as of the moment when it was asked for', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const read = () =>
    anna.evaluate(async () => {
      const { keyValueStore: store, secrets } = device;
      const [first, other, , second, , third] = await Promise.all([
        store.getItem('text'),
        store.getItem('other'),
        store.setItem('text', '1'),
        store.getItem('text'),
        store.removeItem('text'),
        store.getItem('text'),
      ]);
      await secrets.set('session', 'тайна', 'when-unlocked');
      const [kept, , removed] = await Promise.all([
        secrets.get('session'),
        secrets.remove('session'),
        secrets.get('session'),
      ]);
      return [first, other, second, third, kept, removed];
    });
  const expected = [null, null, '1', null, 'тайна', null];
  // The first time, the databases have yet to be opened.
  expect([await read(), await read()]).toEqual([expected, expected]);
});

browserTest('texts are listed and deleted by what their keys begin with', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const seen = await anna.evaluate(async () => {
    const { table } = device;
    for (const key of ['a', 'a:', 'a:1', 'a:👋', 'a;', 'b']) await table.put('voice', key, 'x');
    await table.put('attachment', 'a:1', 'x');
    await table.put('voice', 'a:gone', null);
    const listed = await table.keys('voice', 'a:');
    await table.removePrefix('voice', 'a:');
    const gone = await table.change('voice', 'a:gone', ({ kind }) => ({ answer: kind }));
    return [listed, gone, await table.keys('voice', ''), await table.keys('attachment', 'a')];
  });
  expect(seen).toEqual([['a:', 'a:1', 'a:👋'], 'absent', ['a', 'a;', 'b'], ['a:1']]);
});

browserTest('a profile runs in one tab at a time', async ({ open }) => {
  const first = await open('Anna', BARE_PAGE);
  const second = await first.context().newPage();
  await second.goto(BARE_PAGE.path);
  for (const tab of [first, second]) {
    await loadDevice(tab);
    await tab.evaluate(() => {
      device.singleTab.watch(change => {
        document.title = change;
      });
    });
  }
  const claim = (tab: Page) => tab.evaluate(() => device.singleTab.claim());
  expect(await claim(first)).toBe(true);
  expect(await claim(second)).toBe(false);
  await second.evaluate(() => device.singleTab.takeOver());
  await first.waitForFunction(() => document.title === 'lost');
  expect(await claim(first)).toBe(false);
  await second.close();
  await first.waitForFunction(() => document.title === 'free');
  expect(await claim(first)).toBe(true);
});

browserTest('a full disk is named as what it is, and leaves what was there', async ({ open, server }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const old = await anna.evaluate(async () => {
    await device.files.write(`${device.files.cache}old`, 'old');
    return await device.files.list(device.files.cache);
  });
  const browser = await anna.context().newCDPSession(anna);
  await browser.send('Storage.overrideQuotaForOrigin', { origin: server.url, quotaSize: 1 });
  const { failures, left } = await anna.evaluate(async () => {
    const failures: string[] = [];
    for (const name of ['old', 'new']) {
      const write = device.files.write(`${device.files.cache}${name}`, new Uint8Array(5_000_000));
      await write.catch((error: Error) => failures.push(error.message));
    }
    return { failures, left: await device.files.list(device.files.cache) };
  });
  expect(failures.map(readableStorageError)).toEqual([STORAGE_FULL_NOTICE, STORAGE_FULL_NOTICE]);
  expect(left).toEqual(old);

  // There is room for the beginning of a file.
  await browser.send('Storage.overrideQuotaForOrigin', { origin: server.url, quotaSize: 9 * 2 ** 20 });
  const failure = await anna.evaluate(async () => {
    const address = `${device.files.cache}long`;
    const piece = new Uint8Array(4 * 2 ** 20);
    await device.files.write(address, piece);
    const rest = Array.from({ length: 4 }, () => device.files.append(address, piece));
    const ends = await Promise.allSettled(rest);
    return ends.flatMap(end => (end.status === 'rejected' ? [end.reason.message as string] : []))[0];
  });
  expect(readableStorageError(failure!)).toBe(STORAGE_FULL_NOTICE);
});
