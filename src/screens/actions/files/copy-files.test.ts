/*
 * Runs `copyChatFiles` against the in-memory clipboard and checks what lands there: the picture
 * itself for a single PNG, otherwise a caption or file name as text.
 */
import { expect, test } from 'vitest';
import { photoPointPhotoCaption } from '@/core/formats/photo-point';
import { fileOf } from '@/core/storage/media/media-device.fixture';
import { clipboard } from '@/platform/clipboard.memory';
import { copyChatFiles } from './copy-files';

const { attachment, bytes } = await fileOf(10);
const photo = (mime: string, more = {}) => ({
  text: 'Фото',
  attachment: { ...attachment, kind: 'image' as const, mime, name: 'lake.jpg', ...more },
});
const load = async () => ({ mime: 'image/png', bytes });
const question = photoPointPhotoCaption({ x: 0.5, y: 0.5 }, 'Which socket?', 'Router');
/**
 * The expected `voice.ogg` shows that this text doesn't count as written by the user: the name
 * made from the mime wins.
 */
const voice = { text: 'Голосовое сообщение', voice: { mime: 'audio/ogg' as const, duration: 1, bytes: 1 } };

test.each<[what: string, files: Parameters<typeof copyChatFiles>[0], text: string, hasImage: boolean]>([
  ['one photo', [photo('image/png')], '', true],
  ['a photo that clipboards do not know', [photo('image/webp')], 'lake.jpg', false],
  ['several', [photo('image/png', { caption: ' The lake ' }), voice], 'The lake\n\nvoice.ogg', false],
  ['a question about a photo', [photo('image/webp', { caption: question })], 'Router — Which socket?', false],
])('%s on the clipboard', async (_, files, text, hasImage) => {
  // The clipboard is one object for all rows, so what the row before left on it has to go first.
  Object.assign(clipboard, { text: '', image: null });
  await copyChatFiles(files, load, () => {});
  expect([clipboard.text, clipboard.image !== null]).toEqual([text, hasImage]);
});

test('a clipboard that refuses a photo is told of in words of the app', async () => {
  // Nothing here resets this, so a test added below would meet a clipboard that still refuses.
  clipboard.refuses = true;
  await expect(copyChatFiles([photo('image/png')], load, () => {})).rejects.toThrow('Не удалось скопировать фото.');
});
