/*
 * Runs the editing state of a clean copy without any window, against a fake native module and
 * files held in memory. `open` brings an editing to the point where it accepts changes, and the
 * tests then call the methods that the buttons call and look at the state. The file store is
 * shared by the tests, so it is emptied after each one. Those that leave early also wait until no
 * prepared file is left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cached } from '@/chat/media/prepare/photo.fixture';
import type { CleanCopyModule } from '@/native/clean-copy';
import { files } from '@/platform/files.memory';
import { createCleanCopyEditing } from './editing';
import { installCleanCopy, jpeg, photo, size } from './module.fixture';

afterEach(() => files.held.clear());

const screen = { width: 300, height: 225 };
const place = { x: 0.1, y: 0.1, width: 0.2, height: 0.1 };
const phone = { text: '+7 912 345-67-89', rect: place };

async function open(module: Partial<CleanCopyModule> = {}) {
  installCleanCopy(module);
  const editing = createCleanCopyEditing();
  await editing.open(photo);
  // Until the photo is reported as shown, `draw`, `toggle`, `recognize` and `render` return
  // without doing anything.
  editing.shown();
  return editing;
}
const ids = ({ state }: ReturnType<typeof createCleanCopyEditing>) => state().regions.map(({ id }) => id);

test('a recognition keeps what was drawn, and takes the place of an earlier one', async () => {
  const recognizeText = async () => ({ blocks: [phone], languages: ['ru'], limitedLanguages: false });
  const editing = await open({ recognizeText });
  await editing.recognize();
  editing.toggle('auto-0');
  // Dragged from right to left: the negative width still gives a region, 60 by 22.5 on this
  // screen.
  editing.draw({ x: 0.5, y: 0.5, width: -0.2, height: 0.1 }, screen);
  // 0.005 of 300 is 1.5, less than the 3 that a drawn side needs, so this adds no region.
  editing.draw({ x: 0.5, y: 0.5, width: 0.005, height: 0.1 }, screen);
  await editing.recognize();
  // The drawn region now comes first, and `auto-0` is a new one, selected again although it was
  // switched off before.
  expect(ids(editing)).toEqual(['manual-1', 'auto-0']);
  expect(editing.state().regions[1]!.selected).toBe(true);
  editing.undo();
  expect(ids(editing)).toEqual(['auto-0', 'manual-1']);
  // Three steps are left after the undo; 30 more make 33, of which the last 20 stay.
  for (let step = 0; step < 30; step++) editing.toggle('manual-1');
  expect(editing.state().earlier.length).toBe(20);
  editing.close();
});

test('only what is selected is covered in the copy', async () => {
  const masks: number[][] = [];
  const renderImage: CleanCopyModule['renderImage'] = async (_, target, covered) => {
    masks.push(covered);
    await files.write(target, jpeg);
    return size;
  };
  const editing = await open({ renderImage });
  editing.draw(place, screen);
  editing.draw({ ...place, y: 0.5 }, screen);
  editing.toggle('manual-2');
  await editing.render();
  // Four numbers are one rectangle: the region that was switched off is not among them.
  expect([editing.state().isOpen, masks.length, masks[0]!.length]).toEqual([false, 1, 4]);
  expect(editing.take()).toMatchObject({ bytes: jpeg });
});

test.each<[when: string, leave: (editing: ReturnType<typeof createCleanCopyEditing>) => Promise<void>]>([
  [
    'while the copy is drawn',
    async editing => {
      // Not awaited yet, so that `close` comes while the drawing still runs.
      const rendering = editing.render();
      editing.close();
      await rendering;
    },
  ],
  [
    'before the copy is handed over',
    async editing => {
      await editing.render();
      editing.close();
    },
  ],
])('whoever leaves %s gets none, and nothing stays', async (_, leave) => {
  const editing = await open();
  await leave(editing);
  expect(editing.take()).toBeUndefined();
  await vi.waitFor(() => expect(cached()).toEqual([]));
});

test('a photo that is still being prepared is given up with the editor', async () => {
  installCleanCopy();
  const editing = createCleanCopyEditing();
  const opening = editing.open(photo);
  editing.close();
  await opening;
  expect(editing.state()).toMatchObject({ isOpen: false, error: '' });
  await vi.waitFor(() => expect(cached()).toEqual([]));
});
