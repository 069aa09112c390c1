/*
 * Checks when a chat may go the ordinary way and when it must fail instead. Two sources decide:
 * the engine's status, set by `engineSays`, and the pair state in storage. For sending, `false`
 * leaves the message to the ordinary way, and for preparing, `undefined` does; a rejection keeps
 * it from leaving at all. One test is apart from this and counts how exchanges asked for at the
 * same time are joined.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { provideNativeModule } from '@/native/find-module.memory';
import { secureContextKey } from '../trust/chat-context';
import { checkSecureChat, isSecureChatActiveWithRecovery } from './active-rule';
import { hasSecureGroupChats, secureGroupLifecycleStatuses } from './group-status';
import { prepareSecureChat, sendSecureChat } from './sending';
import { provideSecureSessions, type SessionServices } from './session-services';
import { synchronizeSecureChats } from './synchronizing';
import { type SecureChatTarget, secureChatContext } from './target';

const [friend, other] = ['2'.repeat(64), '3'.repeat(64)] as const;
const [groupId, id, epoch] = ['7'.repeat(32), 'a'.repeat(32), 'e'.repeat(32)] as const;
const group: SecureChatTarget = { kind: 'group', groupId };
const peer: SecureChatTarget = { kind: 'peer', peer: friend };
const message = { type: 'text', time: 1, data: {} };
let owner: string;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  owner = (await getIdentity()).publicKey;
});
// Takes the engine away again, so that no test meets the status of the one before.
afterEach(() => provideNativeModule('RivuSecureMessaging', null));

function engineSays(changes: object): void {
  // A ready engine that knows of no secure chat. Each call starts from this again: changes of an
  // earlier call don't stay.
  const status = { owner, instance: id, revision: 1, ready: true, fences: [], authorities: [], upgradedPeers: [] };
  provideNativeModule('RivuSecureMessaging', { status: async () => JSON.stringify({ ...status, ...changes }) });
}

const failure = 'Не удалось подготовить защищённый чат';

test('without a secure chat everything stays ordinary', async () => {
  // First without a native module, then with an engine that has nothing to tell. Both must give
  // the same answers.
  for (const state of [undefined, {}]) {
    if (state) engineSays(state);
    expect(await sendSecureChat(owner, peer, id, message)).toBe(false);
    expect(await prepareSecureChat(owner, group)).toBeUndefined();
    expect(await secureGroupLifecycleStatuses(owner, [groupId])).toEqual(new Map());
    expect(await hasSecureGroupChats(owner)).toBe(false);
    await synchronizeSecureChats(owner);
  }
  // A chat with oneself is refused, not passed on as ordinary.
  await expect(sendSecureChat(owner, { kind: 'peer', peer: owner }, id, message)).rejects.toThrow(failure);
  // The same id alone was accepted above, so it is the length of the list that is refused.
  await expect(secureGroupLifecycleStatuses(owner, Array(10_001).fill(groupId))).rejects.toThrow(failure);
});

test('whoever asks for an exchange waits for one, however often others ask', async () => {
  let exchanges = 0;
  const status = async () => {
    // The first 20 reads of the status each ask for another exchange while one is running.
    if (exchanges++ < 20) void synchronizeSecureChats(owner);
    return '';
  };
  provideNativeModule('RivuSecureMessaging', { status });
  const asked = synchronizeSecureChats(owner);
  expect(synchronizeSecureChats(owner)).toBe(asked);
  await asked;
  // The first caller is done after its own exchange. Had it waited for those asked for meanwhile,
  // the count would be 21 by now.
  expect(exchanges).toBeLessThan(5);
  // The requests aren't lost either: 20 reads ask again, and the 21st asks for nothing more, which
  // ends the chain.
  await vi.waitFor(() => expect(exchanges).toBe(21));
});

test('a message of a secure chat never leaves in the ordinary way', async () => {
  await setPairState(owner, friend, { epoch, active: true, cleaned: true });
  // The context takes in the pair's epoch, so the pair state has to be set before the fence keys
  // below are made from it.
  expect(secureChatContext(owner, peer)).toMatchObject({ pairEpoch: epoch });
  engineSays({
    fences: [peer, group].map(target => ({ contextKey: secureContextKey(secureChatContext(owner, target)) })),
  });
  await expect(sendSecureChat(owner, peer, id, message)).rejects.toThrow();
  await expect(prepareSecureChat(owner, group)).rejects.toThrow();
  expect(await hasSecureGroupChats(owner)).toBe(true);
  // A fence holds for its own chat only: a friend without one is still written to in the ordinary
  // way.
  expect(await sendSecureChat(owner, { kind: 'peer', peer: other }, id, message)).toBe(false);

  // No fences are left in this status; being listed as upgraded is enough to stop the message.
  engineSays({ upgradedPeers: [friend] });
  await expect(sendSecureChat(owner, peer, id, message)).rejects.toThrow(failure);
  engineSays({ requiresVerification: true });
  await expect(sendSecureChat(owner, peer, id, message)).rejects.toThrow(failure);
  // The engine now tells of nothing, but the pair state stored above is still active. Recovery
  // asks the session services to prepare the chat. The mock changes nothing, so the check must
  // fail and not answer that the chat is ordinary.
  engineSays({});
  const prepareChat = vi.fn(async () => {});
  provideSecureSessions({ prepareChat } as unknown as SessionServices);
  await expect(isSecureChatActiveWithRecovery(owner, peer, () => true, true)).rejects.toThrow(failure);
  expect(prepareChat).toHaveBeenCalledWith(owner, peer);
});

test('an untouched placeholder lets what can wait be written without a server', async () => {
  engineSays({ revision: 0, ready: false, legacyBlocked: true, unusedRecovery: true });
  // The last argument makes the difference: without it, the same call at the end of this test
  // needs the server and fails.
  expect(await sendSecureChat(owner, peer, id, message, false, undefined, true)).toBe(false);
  for (const target of [peer, group]) {
    expect(await checkSecureChat(owner, target, true)).toBe(false);
    expect(await prepareSecureChat(owner, target)).toBeUndefined();
  }
  // There is no server to ask.
  await expect(sendSecureChat(owner, peer, id, message)).rejects.toThrow(failure);
});
