import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileModule } from '../../e2e/phone/system/expo-files';
import { files } from './files';

const phone = mkdtempSync(join(tmpdir(), 'rivu-'));
const chosen = join(phone, 'chosen');
beforeEach(() => {
  rmSync(chosen, { recursive: true, force: true });
  mkdirSync(chosen);
});
vi.stubGlobal('requestIdleCallback', (run: () => void) => setImmediate(run));
afterEach(() => void vi.useRealTimers());
afterAll(() => rmSync(phone, { recursive: true }));
vi.mock('expo-file-system', () => {
  const native = fileModule(phone, new Map(), async () => [chosen]) as unknown as Record<string, object>;
  const { FileSystemFile: File, FileSystemDirectory: Directory, pickDirectoryAsync } = native;
  return { File, Directory: Object.assign(Directory!, { pickDirectoryAsync }) };
});
const { File } = await import('expo-file-system');
const { chooseFolder }: typeof import('./saved-folder') = await import(`${import.meta.dirname}/saved-folder.ts`);

const film = `${files.cache}film.mp4`;
const content = Buffer.alloc(9 * 2 ** 20, 'film');

test('files keep their endings in a chosen folder, whatever their senders took them for', async () => {
  const folder = await chooseFolder();
  for (const [name, mime] of [
    ['План.zip', 'application/x-zip-compressed'],
    ['План.zip', 'application/x-zip-compressed'],
    ['list.csv', 'application/vnd.ms-excel'],
    ['photo', 'image/png'],
  ] as const) {
    const uri = files.cache + encodeURIComponent(name);
    await files.write(uri, name);
    await folder!.add(uri, mime);
  }
  expect(readdirSync(chosen).sort()).toEqual(['list.csv', 'photo.png', 'План (1).zip', 'План.zip']);
});

test('a film is saved whole, also out of sight where no timer runs, and others get their turn meanwhile', async () => {
  await files.write(film, content);
  const folder = await chooseFolder();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const saving = folder!.add(film, 'video/mp4').then(() => 'saved');
  expect(await Promise.race([saving, turn()])).toBe(undefined);
  await saving;
  expect(content.equals(readFileSync(join(chosen, 'film.mp4')))).toBe(true);
});

test('of a film for which there is no room nothing stays', async () => {
  await files.write(film, content);
  const folder = await chooseFolder();
  const { write } = File.prototype;
  const writing = vi.spyOn(File.prototype, 'write').mockImplementation(function (this: object, piece, options) {
    if (writing.mock.calls.length > 1) throw new Error('No space left on device');
    return write.call(this as never, piece as string, options);
  });
  await expect(folder!.add(film, 'video/mp4')).rejects.toThrow('No space left on device');
  expect(readdirSync(chosen)).toEqual([]);
});
