import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, messageField, write } from './chat-steps';
import { openChat } from './home-steps';

browserTest('two people talk', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');

  await write(anna, 'Will you come on Saturday?');
  await message(boris, 'Saturday').waitFor();
  await message(anna, 'Saturday').getByRole('img', { name: 'Прочитано' }).waitFor();

  await message(boris, 'Saturday').click({ button: 'right' });
  await boris.getByRole('button', { name: 'Ответить' }).click();
  await write(boris, 'Yes, with cake');
  await message(anna, 'with cake').getByText('Will you come').waitFor();

  await message(anna, 'with cake').click({ button: 'right' });
  await anna.getByRole('button', { name: 'Реакция ❤️' }).click();
  await message(boris, 'with cake').getByLabel('❤️: собеседник').waitFor();

  await messageField(anna).fill('Half a th');
  await boris.getByText('пишет сообщение').waitFor();

  await message(boris, 'Yes, with cake').click({ button: 'right' });
  await boris.getByRole('button', { name: 'Удалить' }).click();
  await boris.getByRole('button', { name: 'Удалить у всех' }).click();
  await message(anna, 'with cake').waitFor({ state: 'detached' });

  await anna.reload();
  await openChat(anna, 'Boris');
  await message(anna, 'Saturday').waitFor();
  expect(await message(anna, 'with cake').count()).toBe(0);
  expect(await messageField(anna).inputValue()).toBe('Half a th');
});
