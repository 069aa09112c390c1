import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { serverTimeoutNotice } from '@/core/i18n/readable-errors';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { QualityLimits } from '@/net/api/records/quality-access';
import { openAlerts, pressAlertButton } from '@/platform/alert-dialog.memory';
import { hasFragileWork } from '@/ui/kit/windows/begun-work';
import { AdminBroadcast } from '../broadcast/broadcast';
import type { BackSlot } from '../section-props';
import { EmailSenderSettings } from './email-sender';
import { MediaSettings } from './media-settings';
import { AdminQualityLimitsEditor } from './quality-limits-store';

beforeEach(() => applyLanguage('ru'));
afterEach(cleanup);

const button = (name: string) => screen.getByRole('button', { name });
const press = (name: string) => act(async () => void fireEvent.click(button(name)));
const isOff = (name: string) => button(name).getAttribute('aria-disabled') === 'true';
const backRef: BackSlot = { current: undefined };
const onBack = vi.fn();

/** Draws a section on a server that has the given operations. */
async function show(Section: typeof MediaSettings, operations: object) {
  const client = operations as ServerClient;
  await act(async () => void render(<Section client={client} onBack={onBack} backRef={backRef} minimal={false} />));
}

test('what another administrator has changed meanwhile is overwritten only after it was looked at', async () => {
  let stored = { version: 1, revision: 1, photo: 'original', video: 'original' };
  const write = vi.fn(async (draft: typeof stored) => {
    if (draft.revision !== stored.revision) throw new ServerRequestError('Изменено', 409);
    stored = { ...draft, revision: draft.revision + 1 };
    return stored;
  });
  await show(MediaSettings, { getAdminMediaPolicy: async () => stored, updateAdminMediaPolicy: write });
  expect(isOff('Сохранить изменения')).toBe(true);
  stored = { ...stored, revision: 2, video: '480p' };
  fireEvent.click(screen.getByRole('radio', { name: 'Стандартное · до 1600 px' }));
  await press('Сохранить изменения');
  screen.getByText(/уже изменены другим администратором/);
  expect([isOff('Сохранить изменения'), stored.photo]).toEqual([true, 'original']);

  await press('Загрузить актуальные настройки');
  await act(async () => pressAlertButton('Продолжить'));
  expect(screen.getByRole('radio', { name: '480p' }).getAttribute('aria-checked')).toBe('true');
  fireEvent.click(screen.getByRole('radio', { name: '1080p' }));
  // Twice, as a finger that trembles.
  act(() => {
    fireEvent.click(button('Сохранить изменения'));
    fireEvent.click(button('Сохранить изменения'));
  });
  await screen.findByText('Изменения сохранены.');
  expect([write.mock.calls.length, stored]).toEqual([
    2,
    { version: 1, revision: 3, photo: 'original', video: '1080p' },
  ]);
});

test('nobody leaves changes behind by a slip, and whoever loses the rights sees nothing any more', async () => {
  const stored = { version: 1, revision: 1, photo: 'original', video: 'original' };
  const refuse = async () => {
    throw new ServerRequestError('Доступ запрещён.', 403);
  };
  await show(MediaSettings, { getAdminMediaPolicy: async () => stored, updateAdminMediaPolicy: refuse });
  fireEvent.click(screen.getByRole('radio', { name: '480p' }));
  // Nor does a pressed notice lead them away.
  expect(hasFragileWork()).toBe(true);
  act(() => backRef.current!());
  expect([onBack.mock.calls.length, openAlerts.length]).toEqual([0, 1]);
  pressAlertButton('Отмена');
  await press('Сохранить изменения');
  expect([screen.queryAllByRole('radio'), isOff('Повторить загрузку')]).toEqual([[], true]);
  act(() => backRef.current!());
  expect(onBack).toHaveBeenCalledOnce();
});

test('a save that the server never answered doesn’t pass in silence', async () => {
  const stored = { version: 1, revision: 1, photo: 'original', video: 'original' };
  const keepSilent = async () => {
    throw new Error(serverTimeoutNotice);
  };
  await show(MediaSettings, { getAdminMediaPolicy: async () => stored, updateAdminMediaPolicy: keepSilent });
  fireEvent.click(screen.getByRole('radio', { name: '480p' }));
  await press('Сохранить изменения');
  expect(screen.getByRole('alert').textContent).toMatch(/^Сервер /);
  expect(isOff('Сохранить изменения')).toBe(false);
});

test('the password of a mailbox is sent once, and forgotten whatever comes of it', async () => {
  const write = vi.fn(async (_body: object) => {
    throw new ServerRequestError('Почта не приняла вход.', 400);
  });
  const read = async () => ({ revision: 3, email: 'a@example.org', password: 'never shown' });
  await show(EmailSenderSettings, { getAdminEmailSender: read, updateAdminEmailSender: write });
  const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name);
  expect(field('Пароль приложения Google').value).toBe('');
  fireEvent.change(field('Пароль приложения Google'), { target: { value: 'abcd' } });
  await press('Сохранить изменения');
  expect(write).toHaveBeenLastCalledWith({ revision: 3, email: 'a@example.org', password: 'abcd' });
  expect([field('Пароль приложения Google').value, isOff('Сохранить изменения')]).toEqual(['', true]);

  fireEvent.change(field('E-mail отправителя'), { target: { value: ' b@example.org ' } });
  await press('Сохранить изменения');
  expect(write).toHaveBeenLastCalledWith({ revision: 3, email: 'b@example.org' });
});

test.each<[string, (sent: QualityLimits) => QualityLimits, string]>([
  ['shows exactly what was sent', sent => ({ ...sent, revision: 3 }), ''],
  ['shows other values', sent => ({ ...sent, revision: 3, ordinary: sent.dedicated }), 'Не удалось подтвердить'],
  ['has changed twice', sent => ({ ...sent, revision: 4 }), 'Не удалось подтвердить'],
  ['is older than what is known', sent => ({ ...sent, revision: 1 }), 'Сервер вернул устаревшие'],
])('limits count as saved only when the server %s', async (_, answer, error) => {
  const ceilings = { audioKbps: 48, videoKbps: 900 };
  const limits: QualityLimits = {
    version: 1,
    revision: 2,
    ordinary: ceilings,
    dedicated: { ...ceilings, audioKbps: 64 },
  };
  const editor = new AdminQualityLimitsEditor({
    getAdminQualityLimits: async () => limits,
    updateAdminQualityLimits: async (sent: QualityLimits) => answer(sent),
  } as unknown as ServerClient);
  await editor.load();
  editor.change('ordinary', 'videoKbps', 500);
  await editor.save();
  expect(editor.getSnapshot().error).toContain(error);
  expect([editor.getSnapshot().error === '', editor.dirty]).toEqual([error === '', error !== '']);
});

test('messages to everybody are switched off, and their page says so', async () => {
  await show(AdminBroadcast, {});
  screen.getByText(/^Рассылки временно недоступны/);
  fireEvent.change(screen.getByLabelText('Текст сообщения'), { target: { value: 'Hello all' } });
  expect(isOff('Проверить получателей')).toBe(true);
});
