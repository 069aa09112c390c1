import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { saveSocialLetter } from '@/model/letters/letter-store';
import { letter } from '@/model/letters/letters.fixture';
import type { SocialSession, SocialState } from '@/model/letters/social-state';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ServerEvent } from '@/net/events/server-events';
import { signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { appState } from '@/platform/app-state.memory';
import type { Messenger } from '../personal/messenger/messenger';
import { pollLetters } from './letter-poll';
import { changeSocial, closeSocial, openSocial, socialRuntime } from './social-runtime';

let me: Identity;
let end = () => {};

/** A server that knows no letter. */
const newServer = () => ({
  tell: (_event: ServerEvent) => {},
  socialState: vi.fn(async (): Promise<SocialState> => ({ serverTime: 5, intents: [], matches: [], sessions: [] })),
  socialSeen: vi.fn(async (_owner: string, _id: string) => ({ serverTime: 5, intents: [], matches: [], sessions: [] })),
  supportSync: vi.fn(async () => []),
  socialForeground: async () => {},
  watchEvents(listener: (event: ServerEvent) => void) {
    this.tell = listener;
    return () => {};
  },
});

async function start(server: ReturnType<typeof newServer>) {
  const hub = { identity: me, publicKey: me.publicKey, blocked: new Set() } as unknown as Messenger;
  end = pollLetters(hub, server as unknown as ServerClient);
  await vi.advanceTimersByTimeAsync(10);
}

beforeEach(async () => {
  await signInSomebodyNew();
  me = await getIdentity();
  vi.useFakeTimers();
});
afterEach(() => {
  end();
  changeSocial();
  appState.change('active');
  vi.useRealTimers();
});

test('the server is asked at once after a change, often while the letters are open, and never in the background', async () => {
  const server = newServer();
  const asked = async (milliseconds: number) => {
    server.socialState.mockClear();
    await vi.advanceTimersByTimeAsync(milliseconds);
    return server.socialState.mock.calls.length;
  };
  await start(server);
  expect(await asked(59_000)).toBe(1);
  for (const topic of ['social', 'social', 'groups'] as const) server.tell({ type: 'changed', topic });
  expect([await asked(140), await asked(1000)]).toEqual([0, 1]);
  openSocial();
  expect(await asked(8000)).toBe(5);
  closeSocial();
  appState.change('background');
  expect(await asked(120_000)).toBe(0);
  appState.change('active');
  expect(await asked(10)).toBe(1);
});

test('what comes while the server is being asked causes one more question', async () => {
  const server = newServer();
  await start(server);
  let answer = () => {};
  const reply = await server.socialState();
  server.socialState.mockImplementationOnce(() => new Promise(resolve => (answer = () => resolve(reply))));
  server.socialState.mockClear();
  openSocial();
  for (let change = 0; change < 3; change++) {
    server.tell({ type: 'changed', topic: 'social' });
    await vi.advanceTimersByTimeAsync(200);
  }
  expect(server.socialState).toHaveBeenCalledOnce();
  answer();
  await vi.advanceTimersByTimeAsync(200);
  expect(server.socialState).toHaveBeenCalledTimes(2);
});

test('a letter whose moment passes while the server is being asked is asked for at once', async () => {
  const server = newServer();
  const openAt = sharedTime() + 3000;
  const session = { id: '1'.repeat(32), owner: me.publicKey, peer: 'b'.repeat(64), openAt } as SocialSession;
  const state = async () => ({ serverTime: sharedTime(), intents: [], matches: [], sessions: [session] });
  server.socialState.mockImplementation(state);
  server.supportSync.mockImplementationOnce(() => new Promise(resolve => setTimeout(resolve, 3100, [])));
  await start(server);
  expect(server.socialState).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(3150);
  expect(server.socialState).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.socialState).toHaveBeenCalledTimes(2);
});

test('a seen letter that the server refuses holds up neither the others nor anything else', async () => {
  for (const id of '1234567') {
    await saveSocialLetter(me, letter(id, { mode: 'together', from: 'peer', seenPending: true }));
  }
  const server = newServer();
  server.socialSeen.mockRejectedValueOnce(new ServerRequestError('Not found', 404));
  await start(server);
  const reported = (ids: string) =>
    vi.waitFor(() => expect(server.socialSeen.mock.calls.map(([, id]) => id[0]).join('')).toBe(ids));
  await reported('12345');
  await vi.waitFor(() => expect(server.supportSync).toHaveBeenCalledOnce());
  server.socialSeen.mockRejectedValueOnce(
    new DOMException('Connection to Indexed Database server lost.', 'UnknownError'),
  );
  await vi.advanceTimersByTimeAsync(30_000);
  await reported('123456');
  const error = 'Не получилось. Попробуйте ещё раз.';
  await vi.waitFor(() => expect(socialRuntime.current()).toMatchObject({ online: false, error }));
  await vi.advanceTimersByTimeAsync(30_000);
  await reported('12345667');
  await vi.advanceTimersByTimeAsync(60_000);
  await reported('12345667');
  expect(socialRuntime.current().online).toBe(true);
});
