import { expect } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { message, messageField } from './chat-steps';
import { openChat } from './home-steps';
import { choose, drawPhotos } from './picked-files';

const question: ChatMessage = {
  id: idOf(1),
  from: 'peer',
  text: 'Tea or coffee?',
  time: Date.now() - 3_600_000,
  status: 'delivered',
  readAt: Date.now(),
  readReceiptSent: true,
};

browserTest('a reload leaves half an answer, and what was written beside the chat', async ({ open }) => {
  const boris = await open('Boris', { account: true, contacts: ['Anna'] });
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: [question] } });
  await button(boris, 'Мой статус').click();
  await choose(boris, 'Выбрать фото и видео', await drawPhotos(boris, 1));
  await press(boris, 'Ок!');

  // Her chat with him was never opened.
  await anna.getByTestId('unseen-story-ring').waitFor();
  await anna.getByRole('button', { name: 'Открыть диалог: Boris' }).first().dblclick();
  await press(anna, 'История');
  await anna.getByRole('textbox', { name: 'Комментарий к истории' }).fill('Where is that?');
  await press(anna, 'Закрыть просмотр');
  await anna.getByText('Ваши слова ждут в поле сообщения чата.').waitFor();
  await anna.reload();
  await openChat(anna, 'Boris');
  await expect.poll(() => messageField(anna).inputValue()).toBe('Where is that?');

  await message(anna, 'Tea').click({ button: 'right' });
  await press(anna, 'Ответить');
  await messageField(anna).fill('Neither, ');
  await anna.waitForTimeout(700);
  await anna.reload();
  await openChat(anna, 'Boris');
  await expect.poll(() => messageField(anna).inputValue()).toBe('Neither, ');
  await button(anna, 'Отменить ответ').waitFor();
  await press(anna, 'Отправить');
  await message(anna, 'Neither').filter({ hasText: 'Tea or coffee?' }).waitFor();
  await anna.reload();
  await openChat(anna, 'Boris');
  await message(anna, 'Neither').waitFor();
  expect(await messageField(anna).inputValue()).toBe('');
  expect(await button(anna, 'Отменить ответ').count()).toBe(0);
});
