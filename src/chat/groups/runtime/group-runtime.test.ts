import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setAndroidReception } from '@/android/reception/reception-state';
import { receptionWork } from '@/android/reception/reception-work';
import { device, resetDevice, SERVER, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { accountChanged } from '@/model/contacts/account-listeners';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import { provideNativeModule } from '@/native/find-module.memory';
import { androidRuntimeStandIn } from '@/native/stand-ins/android-runtime';
import type { ServerEvent } from '@/net/events/server-events';
import { appState } from '@/platform/app-state.memory';
import { signIn } from '../../personal/messenger/messenger.fixture';
import { groupOf, newPerson, refusal, scriptedServer } from '../groups.fixture';
import {
  attachGroupRuntime,
  type GroupRuntimeNews,
  restoreGroupsFromPush,
  retainedGroupRuntime,
} from './group-runtime';

const phone = { ...androidRuntimeStandIn };
const clients: { tell(event: ServerEvent): void; isClosed: boolean }[] = [];
let server = scriptedServer();
/** The personal chats are in touch with the server already. */
let hearsAtOnce = false;

// The factory reads `server` and `hearsAtOnce` only when a client is opened or watched, so the
// values that the setup or a test assigns are the ones that count.
vi.mock('@/net/api/access/access-client', async importOriginal => ({
  ...(await importOriginal<object>()),
  accessClient: async () => {
    const client = { tell: (_event: ServerEvent) => {}, isClosed: false };
    clients.push(client);
    return {
      ...server.client,
      watchEvents(listener: (event: ServerEvent) => void) {
        client.tell = listener;
        // The event arrives while the runtime is still being created, so the refresh it starts
        // comes before the one that the start itself asks for.
        if (hearsAtOnce) listener({ type: 'ready' });
      },
      close() {
        client.isClosed = true;
      },
    };
  },
}));

let state: GroupRuntimeNews = { error: '' };
let detach = () => {};
function attach(): void {
  detach = attachGroupRuntime(news => {
    state = news;
  });
}

const PROFILE = '/api/groups/profile';
const isOnline = () => vi.waitFor(() => expect(state.hub?.online).toBe(true));
/**
 * Counts the exact path only: requests for history, policy or profile are no refreshes.
 */
const refreshes = () => server.requests.filter(({ path }) => path === '/api/groups').length;

beforeEach(async () => {
  provideNativeModule('RuzeZivuvorIzovera', Object.assign(phone, androidRuntimeStandIn));
  resetDevice();
  server = scriptedServer();
  hearsAtOnce = false;
  clients.length = 0;
  await nativeProfile.initialize();
});

// Detaching alone leaves the hub running. Signing out retires it, without which the next test
// would find this one's hub and client.
afterEach(async () => {
  vi.useRealTimers();
  appState.change('active');
  setAndroidReception(false);
  detach();
  if (!nativeProfile.isSignedOut()) await nativeProfile.signOut().catch(() => {});
});

test('a profile has one hub, whoever looks at it; another token brings another hub, and no profile none', async () => {
  const owner = await signIn('anna');
  attach();
  await isOnline();
  const first = state.hub!;
  detach();
  attach();
  expect([state.hub, first.closed, clients.length]).toEqual([first, false, 1]);

  // The same identity with another token is another scope: the runtime closes hub and client and
  // starts anew.
  device.disk.set(`roda.auth.v1:${owner}:${SERVER}`, sealed('f'.repeat(64), await getIdentity()));
  accountChanged();
  await vi.waitFor(() => expect(state.hub && state.hub !== first && state.hub.online).toBe(true));
  expect([first.closed, clients[0]!.isClosed]).toEqual([true, true]);
  await nativeProfile.signOut();
  expect([state, retainedGroupRuntime()]).toEqual([{ error: '' }, undefined]);
});

test('what the server tells of groups causes a refresh, and a request during one causes the next', async () => {
  await signIn('anna');
  attach();
  await isOnline();
  vi.useFakeTimers();
  const refreshed = async (event: ServerEvent) => {
    const before = refreshes();
    clients[0]!.tell(event);
    // 100 ms is less than the 150 ms of a repeated refresh and the 3 s of the shortest regular
    // pause, so what is counted comes from the event itself.
    await vi.advanceTimersByTimeAsync(100);
    return refreshes() - before;
  };
  expect(await refreshed({ type: 'changed', topic: 'personal' })).toBe(0);
  expect(await refreshed({ type: 'changed', topic: 'groups' })).toBe(1);
  expect(await refreshed({ type: 'disconnected' })).toBe(1);

  let answer = () => {};
  // Holds the refresh open until `answer` is called. Each request puts its own resolver there, so
  // the last call of the test releases the second refresh.
  server.answers['/api/groups'] = () => new Promise(resolve => (answer = () => resolve({ groups: [], version: '' })));
  clients[0]!.tell({ type: 'ready' });
  await vi.advanceTimersByTimeAsync(10);
  const before = refreshes();
  clients[0]!.tell({ type: 'ready' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(refreshes()).toBe(before);
  answer();
  // The refresh asked for meanwhile follows 150 ms after the first one ends: not yet at 100 ms,
  // but by 200 ms.
  await vi.advanceTimersByTimeAsync(100);
  expect(refreshes()).toBe(before);
  await vi.advanceTimersByTimeAsync(100);
  expect(refreshes()).toBe(before + 1);
  answer();
});

// The columns after the name are the app's state, whether Android reception is on, the last event,
// whether there is a group, and the pause expected until the next refresh. Infinity stands for no
// timer at all, since nothing may be received then.
test.each([
  ['in front', 'active', false, 'ready', true, 3000],
  ['in front, hearing of a first group,', 'active', false, 'ready', false, 60_000],
  ['in front, hearing nothing,', 'active', false, 'disconnected', false, 3000],
  ['in the background, hearing the server,', 'background', true, 'ready', true, 60_000],
  ['in the background, hearing nothing,', 'background', true, 'disconnected', true, 15_000],
  ['in the background without reception', 'background', false, 'ready', true, Number.POSITIVE_INFINITY],
] as const)('%s the groups are refreshed in time', async (_name, appear, receives, event, isMember, delay) => {
  await signIn('anna');
  const anna = { ...newPerson('Anna'), ...(await getIdentity()) };
  if (isMember) server.groups = [groupOf([anna, newPerson('Boris')])];
  attach();
  await isOnline();
  vi.useFakeTimers();
  setAndroidReception(receives);
  appState.change(appear);
  clients[0]!.tell({ type: event });
  // Lets a refresh that was still running, and the one queued 150 ms behind it, pass. The second
  // event then starts the pause that is measured.
  await vi.advanceTimersByTimeAsync(200);
  clients[0]!.tell({ type: event });
  await vi.advanceTimersByTimeAsync(100);
  const before = refreshes();
  const isEver = Number.isFinite(delay);
  // With a pause of 3000 ms this looks 2900 ms after the second event, when nothing may have come,
  // and then at 3200 ms, when exactly one refresh must have.
  await vi.advanceTimersByTimeAsync(isEver ? delay - 200 : 200_000);
  expect(refreshes()).toBe(before);
  await vi.advanceTimersByTimeAsync(300);
  expect(refreshes()).toBe(before + (isEver ? 1 : 0));
});

test('groups out of sight are read again when the server has told of something', async () => {
  await signIn('anna');
  const anna = { ...newPerson('Anna'), ...(await getIdentity()) };
  server.groups = [groupOf([anna, newPerson('Boris')])];
  attach();
  await isOnline();
  vi.useFakeTimers();
  const readsAfter = async (event: ServerEvent) => {
    clients[0]!.tell(event);
    // Leaves time for the one read that the news itself calls for, as a hidden chat's page stays
    // fresh for 15 s after news. Only the minute after that is counted.
    await vi.advanceTimersByTimeAsync(20_000);
    const before = server.requests.length;
    await vi.advanceTimersByTimeAsync(60_000);
    return server.requests.slice(before).filter(({ path }) => path === '/api/groups/history').length;
  };
  // Without a connection the time of the last news is infinite, so no read is ever later than it
  // and the 15 s go on applying. After `ready`, a read later than the news holds for five minutes.
  expect(await readsAfter({ type: 'disconnected' })).toBeGreaterThan(2);
  expect(await readsAfter({ type: 'ready' })).toBe(0);
});

test('the own profile is told once after each change, and a refused one not at every refresh', async () => {
  await signIn('anna');
  await saveSettings({ displayName: 'Anna', mode: 'vps-relay' });
  server.answers[PROFILE] = () => {
    throw refusal(413);
  };
  attach();
  await vi.waitFor(() => expect(state.error).toBe('No.'));
  const refresh = async () => {
    const before = refreshes();
    clients[0]!.tell({ type: 'ready' });
    await vi.waitFor(() => expect(refreshes()).toBeGreaterThan(before));
  };
  await refresh();
  await vi.waitFor(() => expect(state.error).toBe(''));
  // The refused attempt counts as sent, so a second one here would mean that the refresh had tried
  // the same profile again.
  expect(server.sent(PROFILE)).toHaveLength(1);

  delete server.answers[PROFILE];
  await saveSettings({ displayName: 'Anne', mode: 'vps-relay' });
  await vi.waitFor(() => expect(server.sent(PROFILE).at(-1)).toMatchObject({ name: 'Anne' }));
  await refresh();
  accountChanged();
  await refresh();
  expect(server.sent(PROFILE)).toHaveLength(2);
});

test('a push brings the groups up without a screen, if it may', async () => {
  phone.pushWakeAllowed = async () => false;
  // Nobody is signed in yet, so even permitted work opens no client. The next call has a profile,
  // but the phone forbids the wake.
  await restoreGroupsFromPush('1');
  await signIn('anna');
  await restoreGroupsFromPush();
  expect(clients).toEqual([]);
  // Both calls share one running start, hence a single client.
  await Promise.all([restoreGroupsFromPush('1'), restoreGroupsFromPush('2')]);
  const hub = retainedGroupRuntime()!;
  expect([hub.online, clients.length]).toEqual([true, 1]);
  const before = refreshes();
  await receptionWork.runPhases(['transport']);
  expect(refreshes()).toBe(before + 1);
  attach();
  expect(state.hub).toBe(hub);
});

test('work in the background ends when the groups are there, whoever has asked for them first', async () => {
  await signIn('anna');
  hearsAtOnce = true;
  // The early event already runs the first refresh, so the start's own request returns without
  // waiting for it. The groups are online here only because the restore also awaits the refresh in
  // progress.
  await restoreGroupsFromPush();
  expect(retainedGroupRuntime()!.online).toBe(true);
});

test('a start that fails says why, and goes on trying', async () => {
  await signIn('anna');
  const person = { ...newPerson('Anna'), ...(await getIdentity()) };
  const group = groupOf([person, newPerson('Boris')]);
  server.groups = [group];
  server.answers['/api/groups/policy'] = () => {
    throw refusal(500);
  };
  attach();
  await vi.waitFor(() => expect(state).toMatchObject({ error: 'No.', hub: { error: 'No.' } }));
  delete server.answers['/api/groups/policy'];
  // Asks for the next attempt at once instead of waiting for the timer. Until a start has
  // succeeded, each refresh loads and initializes the hub again.
  clients[0]!.tell({ type: 'ready' });
  await isOnline();
  await vi.waitFor(() => expect(state).toMatchObject({ error: '', hub: { groups: [{ id: group.id }] } }));
});
