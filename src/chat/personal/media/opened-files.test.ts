/*
 * Sends the same file as a photo and as a status story, and checks that both can be shown until
 * they are deleted and not afterwards.
 */
import { beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { newFile, newFileServer, startChat } from '../../media/file.fixture';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('the media of a message is there as long as the message, and no longer', async () => {
  const { chat } = await startChat(newFileServer());
  const { meta, bytes } = await newFile('a.jpg', 10);
  const now = Date.now();
  // Expires one day (86,400,000 ms) after the test began, so that only the deletion can make it
  // unavailable.
  const statusStory = { id: '7'.repeat(32), createdAt: now, expiresAt: now + 86_400_000 };
  await chat.sendAttachment(meta, bytes);
  await chat.sendAttachment(meta, bytes, { statusStory });
  const [photo, status] = chat.messages;
  const contexts = [photo, status].map(message => chat.preparedMediaContext(message!));
  for (const context of contexts) await context.assertAvailable();
  expect((await chat.attachmentData(photo!)).bytes).toEqual(bytes);

  // The same message with another digest doesn't match the one in the history, so its copy is
  // refused while the real photo is still there.
  const other = chat.preparedMediaContext({ ...photo!, attachment: { ...meta, digest: 'a'.repeat(64) } });
  await expect(other.assertAvailable()).rejects.toThrow('Медиа больше недоступно.');
  await Promise.all([chat.deleteMessages([photo!]), chat.publications.deleteStory(statusStory)]);
  // These are the contexts made before the deletion: they must look at the chat anew on every
  // call.
  for (const context of contexts) await expect(context.assertAvailable()).rejects.toThrow('Медиа');
  await expect(chat.attachmentData(photo!)).rejects.toThrow('Файл');
});
