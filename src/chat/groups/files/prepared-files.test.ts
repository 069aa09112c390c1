/*
 * Saves the prepared file of an own message before it has a `remote`, then finds it again after
 * one is added.
 */
import { expect, test } from 'vitest';
import { loadPreparedMedia, savePreparedMedia } from '@/core/storage/media/prepared-media';
import { groupOf, newGroupChat, newPerson } from '../groups.fixture';
import { newGroupFile } from './files.fixture';

test('the file of an own message stays the same one when the server has got it', async () => {
  const anna = newPerson('Anna');
  const { chat } = await newGroupChat(anna, groupOf([anna, newPerson('Boris')]));
  const { message, bytes } = await newGroupFile(chat, 1, anna, 1, 1000);
  // `mediaDownload` has to go as well: with it `preparedMediaContext` gives nothing.
  const { remote, mediaDownload: _, ...unsent } = { ...message, from: 'me' as const };
  await chat.commit([unsent]);
  const { uri } = await savePreparedMedia((await chat.preparedMediaContext(unsent))!, unsent, bytes, 'a');
  await chat.commit([{ ...unsent, remote }]);
  const sent = chat.messages[0]!;
  expect(sent.remote).toBeDefined();
  // The revision now comes from `remote`, but `firstRevision` is still the one used for saving.
  expect(await loadPreparedMedia((await chat.preparedMediaContext(sent))!, sent)).toMatchObject({ uri });
});
