import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { groupOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupRuntimeNews } from '@/chat/groups/runtime/group-runtime';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { applyLanguage } from '@/core/i18n/language';
import { GroupReportUser } from './report-window';

const runtime = vi.hoisted(() => ({ tell: (_: GroupRuntimeNews) => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  attachGroupRuntime(listener: typeof runtime.tell) {
    runtime.tell = listener;
    return () => {};
  },
}));

afterEach(cleanup);

const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test.each(['while the complaint is sent', 'after that'])(
  'who is removed %s was complained about all the same',
  async when => {
    applyLanguage('ru');
    const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
    const group = groupOf([anna, boris]);
    const { hub, server } = await newGroupChat(anna, group);
    const remove = async () => {
      server.groups = [{ ...group, revision: 2, members: [group.members[0]!] }];
      await act(async () => {
        await hub.refresh();
        runtime.tell({ hub, error: '' });
      });
    };
    Object.assign(hub.api, {
      async reportGroupUser({ id }: { id: string }) {
        if (when !== 'after that') await remove();
        return { id, duplicate: false };
      },
    });
    provideGroups();
    render(
      <GroupReportUser hub={hub} groupId={group.id} publicKey={boris.publicKey} name="Boris" onClose={() => {}} />,
    );
    await press('Спам');
    fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Watches, every day.' } });
    await press('Отправить обращение');
    await screen.findByText('Обращение отправлено');
    if (when === 'after that') await remove();
    screen.getByText('Обращение отправлено');
    expect(hub.groups[0]!.members).toHaveLength(1);
  },
);
