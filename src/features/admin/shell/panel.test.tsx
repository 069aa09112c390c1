import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { AdminPanel } from '../admin-panel';
import { panelAddress } from './models';

const server = { isThere: false, admin: false, closed: 0 };
vi.mock('@/net/api/access/access-client', () => ({
  loadAccess: async () => (server.isThere ? { url: 'https://rivu.test' } : undefined),
  accessClient: async () => ({
    adminMe: async () => ({ admin: server.admin }),
    adminModels: async () => ({
      current: 'ru',
      panels: [{ region: 'eea', status: 'configured', origin: 'https://a.test' }],
    }),
    close: () => server.closed++,
  }),
}));
beforeEach(() => {
  applyLanguage('ru');
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('the panel opens for administrators alone, and closes once they are none', async () => {
  await act(async () => void render(<AdminPanel onBack={() => {}} />));
  screen.getByText('Нет подключения к серверу.');
  server.isThere = true;
  await press('Повторить');
  screen.getByText('Доступ запрещён.');
  server.admin = true;
  await press('Повторить');
  expect(server.closed).toBe(1);
  screen.getByRole('button', { name: 'Пользователи' });

  await act(async () => void fireEvent.click(screen.getByRole('radio', { name: 'Зарубежный сервер · ЕЭЗ' })));
  screen.getByText('Адрес сервера настроен');
  expect(screen.queryByRole('button', { name: 'Пользователи' })).toBeNull();
  await act(async () => void fireEvent.click(screen.getByRole('radio', { name: 'Российский сервер' })));

  server.admin = false;
  await act(() => vi.advanceTimersByTimeAsync(5000));
  screen.getByText('Доступ запрещён.');
  expect(screen.queryByRole('button', { name: 'Пользователи' })).toBeNull();
});

test.each([
  ['https://admin.test:8443/some/path', 'https://admin.test:8443/admin.html'],
  ['http://admin.test', undefined],
  ['https://user:word@admin.test', undefined],
  ['javascript:alert(1)', undefined],
  ['', undefined],
])('the panel of another server at "%s" is opened at %s', (origin, address) => {
  if (address) expect(panelAddress(origin)).toBe(address);
  else expect(() => panelAddress(origin)).toThrow('Неверная ссылка предложения.');
});
