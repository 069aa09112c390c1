import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  groupOf,
  idOf,
  messageOf,
  newHub,
  newPerson,
  refusal,
  scriptedServer,
  signIn,
} from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { device } from '@/core/crypto/profile/device.fixture';
import { applyLanguage } from '@/core/i18n/language';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { changeContacts, saveSharedContact } from '@/model/contacts/contact-list';
import type { Group } from '@/model/messages/groups/group-record';
import { GroupList } from './group-list';

const runtime = vi.hoisted(() => ({ hub: undefined as GroupHub | undefined, tell: () => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  attachGroupRuntime(listener: (news: object) => void) {
    runtime.tell = () => listener({ hub: runtime.hub, error: '' });
    runtime.tell();
    return () => {};
  },
}));

type ListProps = {
  data: readonly Group[];
  renderItem: (row: { item: Group }) => ReactNode;
  ListHeaderComponent: ReactNode;
};

// Without a layout the real list has no rows.
vi.mock('@legendapp/list/react-native', () => ({
  LegendList: ({ data, renderItem, ListHeaderComponent }: ListProps) => (
    <>
      {ListHeaderComponent}
      {data.map(item => (
        <div key={item.id}>{renderItem({ item })}</div>
      ))}
    </>
  ),
}));

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const onOpen = vi.fn();
let server: ReturnType<typeof scriptedServer>;

beforeEach(() => {
  applyLanguage('ru');
  onOpen.mockReset();
});
afterEach(cleanup);

async function showList(groups: readonly Group[], createRequest = 0) {
  await signIn(anna);
  device.disk.delete(`roda.contacts.v1:${anna.publicKey}`);
  await saveSharedContact({ publicKey: boris.publicKey, name: 'Boris' });
  server = scriptedServer(groups);
  runtime.hub = await newHub(server.client, { changed: () => runtime.tell() });
  await runtime.hub.initialize();
  provideGroups();
  const { rerender } = render(<GroupList onOpen={onOpen} createRequest={0} />);
  if (createRequest) await act(async () => rerender(<GroupList onOpen={onOpen} createRequest={createRequest} />));
}

const group = (number: number, title: string, more: Partial<Group> = {}) =>
  groupOf([anna, boris], { id: idOf(number), title, ...more });
const rows = () => screen.queryAllByRole('button', { name: /^Открыть общий чат/ }).map(row => row.textContent);
const type = (name: string, value: string) =>
  act(async () => void fireEvent.change(screen.getByRole('textbox', { name }), { target: { value } }));
const press = (element: HTMLElement) => act(async () => void fireEvent.click(element));

test('shows the groups that can be opened, with what was said there last', async () => {
  const purpose = { kind: 'together', tool: 'point', cardId: idOf(9), creator: anna.publicKey } as const;
  await showList([group(1, 'Ёлка'), group(2, 'Gift', { purpose }), group(3, 'Over', { state: 'deleted' })]);
  expect(rows()).toEqual([expect.stringContaining('Участников: 2')]);
  const chat = runtime.hub!.conversations.get(idOf(1))!;
  const say = (number: number, more: object) => act(() => chat.commit([messageOf(number, boris, 2, more)]));
  await say(1, { text: 'Hello' });
  expect(rows()).toEqual([expect.stringMatching(/1.*Hello/)]);
  screen.getByRole('button', { description: 'Непрочитанных сообщений: 1' });
  const video = {
    kind: 'video',
    name: 'video-message-1.mp4',
    mime: 'video/mp4',
    bytes: 1,
    parts: 1,
    digest: 'd'.repeat(64),
  };
  await say(2, { attachment: video });
  expect(rows()).toEqual([expect.stringMatching(/Видео/)]);
  await say(3, { sharedContact: { name: 'Vera', publicKey: 'a'.repeat(64) } });
  expect(rows()).toEqual([expect.stringMatching(/3.*Контакт: Vera/)]);
  // A clock stands before what hasn't left.
  const clocks = () => document.querySelectorAll('[aria-label^="Открыть общий чат"] svg').length;
  expect(clocks()).toBe(0);
  const unsent = messageOf(4, anna, 1, { from: 'me', status: 'pending', retryBlocked: true });
  await act(() => chat.commit([unsent]));
  expect(clocks()).toBe(1);

  // What only moves an event on is no talk.
  const people = [anna, boris].map(({ publicKey }) => ({ publicKey }));
  const picnic = createExperiment('surprise', 'Picnic', '', ['Tea'], people, boris.publicKey);
  await say(5, { text: encodeExperiment(picnic) });
  const root = { id: idOf(5), author: boris.publicKey };
  const claim = { v: 1, kind: 'action', root, previous: null, action: 'claim', index: 0, text: '' } as const;
  await say(6, { text: encodeExperiment(claim), replyTo: { ...root, text: '🌱' } });
  expect(rows()).toEqual([expect.stringMatching(/Picnic/)]);

  await type('Поиск общих чатов', 'ЕЛ');
  expect(rows()).toHaveLength(1);
  await type('Поиск общих чатов', 'x');
  screen.getByText('Общие чаты не найдены.');
});

test('the room of an event is listed, by its people, once somebody writes there', async () => {
  const purpose = { kind: 'together', tool: 'surprise', cardId: idOf(9), creator: boris.publicKey } as const;
  await showList([group(1, 'Сговорились', { purpose })]);
  const chat = runtime.hub!.conversations.get(idOf(1))!;
  const people = [anna, boris].map(({ publicKey }) => ({ publicKey }));
  const text = encodeExperiment(createExperiment('surprise', 'Picnic', '', ['Tea'], people, boris.publicKey));
  await act(() => chat.commit([messageOf(1, boris, 2, { text })]));
  expect([rows(), chat.unread]).toEqual([[], 0]);
  await act(() => chat.commit([messageOf(2, boris, 2, { text: 'Who brings cups?' })]));
  expect(rows()).toEqual([expect.stringMatching(/2Boris.*cups/)]);
});

test('a group that could not be made leaves the form as it was, and is made at the next try', async () => {
  await showList([], 1);
  const create = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Создать чат' });
  await type('Название чата', ' Weekend ');
  expect(create().disabled).toBe(true);
  await press(await screen.findByRole('checkbox', { name: 'Boris' }));
  server.answers['/api/groups/create'] = () => {
    throw refusal(409, 'Обновите список контактов и повторите действие.');
  };
  await press(create());
  await screen.findByText('Обновите список контактов и повторите действие.');
  server.answers['/api/groups/create'] = ({ body }: { body: { groupId: string } }) => ({
    group: group(1, 'Weekend', { id: body.groupId }),
  });
  await press(create());
  await vi.waitFor(() => expect(onOpen).toHaveBeenCalledOnce());
  const [first, second] = server.sent('/api/groups/create');
  expect(second).toEqual(first);
  expect(first).toMatchObject({ title: 'Weekend', description: '', members: [boris.publicKey] });
  expect(screen.queryByRole('button', { name: 'Создать чат' })).toBeNull();
});

test('who is no contact any more isn’t chosen for a new group either', async () => {
  await showList([], 1);
  await press(await screen.findByRole('checkbox', { name: 'Boris' }));
  screen.getByText('Выбрано: 1');
  await act(() => changeContacts(anna, () => []));
  screen.getByText('Выбрано: 0');
});
