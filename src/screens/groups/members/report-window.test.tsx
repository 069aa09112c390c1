/*
 * Plays the complaint window through with a member who is removed at three different moments, then
 * draws the form alone to see which text each failure gives. The group runtime is replaced by a
 * stub that keeps its listener, so a test can announce changes in the hub itself.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { groupOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupRuntimeNews } from '@/chat/groups/runtime/group-runtime';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { applyLanguage } from '@/core/i18n/language';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { ReportUser } from './report-form';
import { GroupReportUser } from './report-window';

/**
 * vi.mock is lifted above the imports, so what its factory uses has to be created by vi.hoisted.
 */
const runtime = vi.hoisted(() => ({ tell: (_: GroupRuntimeNews) => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  // Keeps the listener instead of starting anything; runtime.tell then reaches whoever attached
  // last.
  attachGroupRuntime(listener: typeof runtime.tell) {
    runtime.tell = listener;
    return () => {};
  },
}));

afterEach(cleanup);

/**
 * The async act lets promises started by the press settle before the test goes on.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

// The three moments fall before the request, inside it, and after the confirmation is on the
// screen.
test.each(['before the complaint is sent', 'while it is', 'after that'])(
  'who is removed %s was complained about all the same',
  async when => {
    applyLanguage('ru');
    const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
    const group = groupOf([anna, boris]);
    const { hub, server } = await newGroupChat(anna, group);
    // The server answers with a newer revision that has only the first member. Refreshing changes
    // the hub, and telling the runtime's listener makes the components look at it again.
    const remove = async () => {
      server.groups = [{ ...group, revision: 2, members: [group.members[0]!] }];
      await act(async () => {
        await hub.refresh();
        runtime.tell({ hub, error: '' });
      });
    };
    Object.assign(hub.api, {
      async reportGroupUser({ id }: { id: string }) {
        // The removal is finished before the receipt is returned, so the checks that follow the
        // request already see the smaller group.
        if (when === 'while it is') await remove();
        return { id, duplicate: false };
      },
    });
    provideGroups();
    render(
      <GroupReportUser hub={hub} groupId={group.id} publicKey={boris.publicKey} name="Boris" onClose={() => {}} />,
    );
    await press('Спам');
    fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Watches, every day.' } });
    // Its author is asked before it is lost.
    await press('Закрыть');
    // Cancelling the question must leave the window and its text in place, since the same
    // complaint is sent next.
    pressAlertButton('Отмена');
    if (when === 'before the complaint is sent') await remove();
    await press('Отправить обращение');
    await screen.findByText('Обращение отправлено');
    if (when === 'after that') await remove();
    // getByText throws when nothing is found, so this line is a check too: the confirmation has
    // survived the removal.
    screen.getByText('Обращение отправлено');
    // Makes sure that the removal really took place in each case.
    expect(hub.groups[0]!.members).toHaveLength(1);
  },
);

const NOT_SENT = 'Не удалось отправить обращение. Проверьте связь и повторите попытку.';

// A raw network message and an error not meant for users both give the general sentence, while the
// server's own text for status 429 is shown as it came.
test.each([
  [new TypeError('Network request failed'), NOT_SENT],
  [Object.assign(new Error('Connection to Indexed Database server lost.'), { code: 0 }), NOT_SENT],
  [new ServerRequestError('Слишком много обращений.', 429), 'Слишком много обращений.'],
])('of a complaint that fails with %s people read %j', async (failure, shown) => {
  applyLanguage('ru');
  const ignore = () => {};
  render(
    <ReportUser
      groupId={idOf(1)}
      groupEpoch={idOf(4)}
      target={keyOf(2)}
      name="Boris"
      randomId={() => idOf(3)}
      assertAvailable={ignore}
      send={async () => {
        throw failure;
      }}
      onBack={ignore}
      onClose={ignore}
      onBusy={ignore}
      onWritten={ignore}
    />,
  );
  await press('Спам');
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Watches, every day.' } });
  await press('Отправить обращение');
  expect((await screen.findByRole('alert')).textContent).toBe(shown);
});
