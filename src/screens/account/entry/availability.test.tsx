import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { network } from '@/platform/network-state.memory';
import { type Blur, RegistrationAvailability } from './availability';

type Answer = { loginAvailable: boolean };
const asked: { login: string; answer: (reply: Answer | Error) => Promise<void> }[] = [];
vi.mock('@/account/service/confirmation', async original => ({
  ...(await original<typeof import('@/account/service/confirmation')>()),
  checkRegistrationAvailability: ({ login }: { login: string }) =>
    new Promise<Answer>((resolve, reject) => {
      const answer = (reply: Answer | Error) =>
        act(async () => (reply instanceof Error ? reject(reply) : resolve(reply)));
      asked.push({ login, answer });
    }),
}));

beforeEach(() => {
  applyLanguage('ru');
  asked.length = 0;
});

const field = (value: string, blur?: Blur) => (
  <RegistrationAvailability field="login" value={value} disabled={false} blur={blur} />
);

test('an answer counts only for the login that was asked about', async () => {
  const view = render(field('vera'));
  fireEvent.click(screen.getByRole('button', { name: 'Проверить логин' }));
  view.rerender(field('vera2'));
  await asked[0]!.answer({ loginAvailable: true });
  expect(screen.queryByLabelText('Логин свободен')).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Проверить логин' }));
  view.rerender(field(' VERA2 '));
  await asked[1]!.answer({ loginAvailable: false });
  screen.getByText('Этот логин уже занят. Выберите другой или войдите.');
  view.unmount();
});

test('leaving the field asks by itself, and so does the network that is back, unless there is an answer or nothing to ask', async () => {
  const view = render(field('ve', { value: 've' }));
  expect(asked).toHaveLength(0);
  view.rerender(field('vera', { value: 'vera' }));
  await asked[0]!.answer(new Error('Нет ответа сервера.'));
  screen.getByText('Нет ответа сервера.');
  view.rerender(field('vera', { value: 'vera' }));
  await asked[1]!.answer(new Error('Нет ответа сервера.'));
  const comeBack = () => act(async () => network.change({ connected: true, type: 'wifi' }));
  await comeBack();
  await asked[2]!.answer({ loginAvailable: true });
  view.rerender(field('vera', { value: 'vera' }));
  await comeBack();
  expect(asked).toHaveLength(3);
  screen.getByLabelText('Логин свободен');
  view.unmount();
});
