import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { groupOf, messageOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { GroupRuntimeNews } from '@/chat/groups/runtime/group-runtime';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { GroupChat } from './group-chat';

const runtime = vi.hoisted(() => ({ hub: undefined as GroupHub | undefined, tell: (_: GroupRuntimeNews) => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  retainedGroupRuntime: () => runtime.hub,
  attachGroupRuntime(listener: typeof runtime.tell) {
    runtime.tell = listener;
    return () => {};
  },
}));

test('whoever is removed while writing can write no more, and keeps nothing', async () => {
  applyLanguage('ru');
  const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
  const group = groupOf([boris, anna]);
  const tell = () => runtime.tell({ hub: runtime.hub!, error: '' });
  const { hub, server, chat } = await newGroupChat(anna, group, { changed: () => act(tell) });
  await chat.commit([messageOf(1, boris, 1)]);
  runtime.hub = hub;
  provideGroups();
  tell();
  const size = { width: 412, height: 900 };
  render(
    <InsetsProvider
      initialMetrics={{ frame: { x: 0, y: 0, ...size }, insets: { top: 0, right: 0, bottom: 0, left: 0 } }}
    >
      <GroupChat groupId={group.id} onBack={() => {}} />
    </InsetsProvider>,
  );
  await act(async () => {});
  const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');
  fireEvent.change(field(), { target: { value: 'What I always wanted to' } });
  expect(field().value).toBe('What I always wanted to');

  server.groups = [{ ...group, state: 'removed', revision: 2, members: [group.members[0]!] }];
  await act(() => hub.refresh());
  expect(screen.getAllByText('Переписка доступна для чтения').length).toBeGreaterThan(0);
  expect([field().readOnly, field().value]).toEqual([true, '']);
});
