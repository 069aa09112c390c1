/*
 * Drives the whole ideas panel through its visible controls, against a server that is just an
 * object in memory. `open` renders the panel and gives access to what the server holds, so a test
 * can compare it with the screen or change it behind the panel's back. The picture picker is
 * replaced by a promise that the test settles itself, which lets it edit while an upload is under
 * way.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { newIdea } from '@/features/letters/ideas/catalogue';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { openedCalendars } from '@/platform/date-picker.memory';
import { AdminTogether } from './ideas';

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses has to be hoisted as well.
 */
const picking = vi.hoisted(() => ({ finish: (_picture: string) => {} }));
vi.mock('./idea-picture', () => ({
  pickIdeaPicture: () =>
    new Promise<string>(resolve => {
      // Keeps the resolver, so the upload stays pending until a test calls `finish`.
      picking.finish = resolve;
    }),
}));
beforeEach(() => applyLanguage('ru'));
afterEach(cleanup);

const button = (name: string | RegExp) => screen.getByRole('button', { name });
/**
 * The async `act` also lets promises started by the click settle, so the next line sees the
 * finished save or load.
 */
const press = (name: string | RegExp) => act(async () => void fireEvent.click(button(name)));
const isOff = (name: string) => button(name).getAttribute('aria-disabled') === 'true';
const type = (name: string, value: string) =>
  fireEvent.change(screen.getByRole('textbox', { name }), { target: { value } });

/** The panel on a server with one idea, and what that server has. */
async function open(model: 'ru' | 'eea') {
  // `fromLater`, like `later` in the settings, stands for a member this panel has no field for;
  // saving has to carry both along.
  const first = { ...newIdea(model, '1'.repeat(32)), title: 'Tea', text: 'Tea for two', fromLater: 1 };
  let stored: Record<string, unknown> = {
    revision: 4,
    publishedRevision: 4,
    model,
    settings: { later: 2 },
    items: [first],
  };
  const answer = (changes: object) => {
    stored = { ...stored, ...changes };
    return stored;
  };
  const client = {
    adminEnvelopeIdeas: async () => stored,
    saveEnvelopeIdeas: vi.fn(async ({ revision, settings, items }) => {
      // Same rule as a revision check on a server: a save based on an older revision is refused
      // with 409.
      if (revision !== stored.revision) throw new ServerRequestError('Изменено', 409);
      return answer({ revision: revision + 1, settings, items });
    }),
    publishEnvelopeIdeas: async (_: string, revision: number) => answer({ publishedRevision: revision }),
  };
  const props = { onBack: vi.fn(), backRef: { current: undefined }, minimal: false };
  await act(async () => void render(<AdminTogether client={client as unknown as ServerClient} {...props} />));
  return { stored: () => stored, change: answer };
}

test('an idea is changed, saved and published, and what only a later version knows stays in it', async () => {
  const { stored } = await open('eea');
  // These three steps give 12, then 12.5, then no number at all, so 12.5 is what gets saved.
  type('Цена (необязательно)', '12,');
  type('Цена (необязательно)', '12,5');
  type('Цена (необязательно)', '12,5 or so');
  type('Коды стран через запятую (DE, FR)', 'de, fr,');
  await press('Начало показа: Дата');
  act(() => openedCalendars.at(-1)!.onPick(new Date(2030, 4, 1)));
  // Unsaved edits block publishing. Saving raises the revision from 4 to 5 while 4 is still the
  // published one, and that enables the button.
  expect(isOff('Опубликовать каталог')).toBe(true);
  await press('Сохранить черновик');
  await press('Опубликовать каталог');
  screen.getByText('Эта версия опубликована');
  screen.getByText(/Пользователи пока не видят идей, даже опубликованных/);
  expect(stored()).toMatchObject({
    publishedRevision: 5,
    settings: { later: 2 },
    items: [{ amount: 12.5, countries: ['DE', 'FR'], fromLater: 1 }],
  });
  // Compared by day alone, since the time of day comes from the moment the picker was opened.
  const [{ startsAt }] = stored().items as [{ startsAt: number }];
  expect(new Date(startsAt).toDateString()).toBe(new Date(2030, 4, 1).toDateString());
});

test('what another administrator has saved meanwhile is replaced only after a question', async () => {
  const { change, stored } = await open('ru');
  // Typing the saved title again leaves nothing to save, so the button goes off.
  type('Название идеи', 'Coffee');
  type('Название идеи', 'Tea');
  expect(isOff('Сохранить черновик')).toBe(true);
  await press(/Добавить идею/);
  type('Название идеи', 'Walk');
  // The panel still has revision 4, so its next save meets the 409.
  change({ revision: 7 });
  await press('Сохранить черновик');
  expect([isOff('Сохранить черновик'), isOff('Опубликовать каталог')]).toEqual([true, true]);
  screen.getByText('2. Walk');
  await press('Загрузить актуальную версию');
  await act(async () => pressAlertButton('Продолжить'));
  // The added idea is gone from the screen and never reached the server.
  expect([screen.queryByText('2. Walk'), (stored().items as unknown[]).length]).toEqual([null, 1]);
});

test('a picture that takes its time takes nothing away that was written meanwhile', async () => {
  const { stored } = await open('ru');
  const title = screen.getByRole('textbox', { name: 'Название идеи' });
  await press('Загрузить изображение');
  fireEvent.change(title, { target: { value: 'Tea at last' } });
  // The picture arrives after the title was edited; both have to be in the saved idea.
  await act(async () => picking.finish('data:image/jpeg;base64,AA'));
  await press('Сохранить черновик');
  expect(stored().items).toMatchObject([{ title: 'Tea at last', image: 'data:image/jpeg;base64,AA' }]);
});
