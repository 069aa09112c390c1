/*
 * Walks through the rendered lobby in one long test and checks that an event opens only for people
 * who were shown on the review page. `opened` collects the openings and also the leaving of the
 * window, so its order tells what happened. Each step starts from the page and the selection that
 * the one before left behind, so steps can't be moved or removed on their own.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { ActivityWindow } from '../../frame/activity-screen';
import type { TogetherSource } from '../../recipients/sources';
import { RolesLobby } from './lobby';

const own = { publicKey: 'o', name: 'Вы' };
/**
 * The start of the id decides the type: `group` gives a chat with a summary, anything else a chat
 * with the first of `others` as its peer. The cast stands in for the remaining fields of a chat.
 */
const source = (id: string, name: string, others: readonly string[]): TogetherSource => ({
  id,
  name,
  chat: (id.startsWith('group') ? { summary: {} } : { peer: others[0] }) as TogetherSource['chat'],
  participants: [own, ...others.map(publicKey => ({ publicKey, name: publicKey }))],
  writable: true,
});
const choices = [
  source('group:1', 'Family', ['Boris', 'Clara']),
  source(
    'group:2',
    'Crowd',
    Array.from({ length: 12 }, (_, place) => `Guest ${place}`),
  ),
  source('personal:1', 'Boris', ['Boris']),
  source('personal:2', 'Clara', ['Clara']),
];
const opened: string[] = [];

/**
 * Keeps the selection as a parent of the lobby has to, with a group chosen at the start.
 */
function Lobby() {
  const [selected, select] = useState<readonly string[]>(['group:1']);
  return (
    <RolesLobby
      choices={choices}
      selectedIds={selected}
      onSelect={select}
      onOpen={() => opened.push(selected.join())}
      busy={false}
      error=""
      canOpen={selected.length > 0}
      history={null}
    />
  );
}

afterEach(cleanup);

const metrics = { frame: { x: 0, y: 0, width: 412, height: 915 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const press = (testID: string) => fireEvent.click(screen.getByTestId(testID));
/**
 * Escape takes the part of the back button. `act` lets React finish its updates before the next
 * check.
 */
const pressBack = () => act(() => void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));

test('nothing begins before the user has seen who will get it', async () => {
  applyLanguage('ru');
  render(
    <InsetsProvider initialMetrics={metrics}>
      <ActivityWindow service="surprise" onBack={() => opened.push('left')}>
        <Lobby />
      </ActivityWindow>
    </InsetsProvider>,
  );
  await screen.findByTestId('roles-audience');
  // Thirteen people are too many.
  press('together-recipient-group:2');

  // Going to the people empties the selection of its group. Going back without a review must undo
  // that, and forget Boris as well.
  press('roles-choose-people');
  press('together-recipient-personal:1');
  pressBack();
  expect(screen.getByTestId('together-recipient-group:1').getAttribute('aria-checked')).toBe('true');

  press('roles-choose-people');
  press('together-recipient-personal:1');
  press('together-recipient-personal:2');
  press('roles-next');
  for (const name of ['Вы', 'Boris', 'Clara']) screen.getByText(name);
  press('roles-next');
  press('roles-new-event');
  // `splice` also empties the list, so the last check sees just what comes after this.
  expect(opened.splice(0)).toEqual(['personal:1,personal:2']);

  // For others it is shown again.
  pressBack();
  expect(screen.getByTestId('roles-choose-people').getAttribute('aria-pressed')).toBe('true');
  press('together-recipient-group:1');
  // The menu jumps straight to the events and skips the review. The group hasn't been reviewed
  // yet, so the next press on a new event must show the review instead of opening.
  press('activity-theme-menu');
  press('activity-events');
  press('roles-new-event');
  screen.getByTestId('roles-review');
  press('roles-next');
  press('roles-new-event');
  // The first step back leads from the events to the audience. The lobby doesn't handle the second
  // one there, so it reaches `onBack` of the window.
  pressBack();
  pressBack();
  expect(opened).toEqual(['group:1', 'left']);
});
