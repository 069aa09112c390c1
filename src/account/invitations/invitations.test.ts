/*
 * Plays through contact codes as seen from Anna's phone, with other people posting to the server
 * directly. A watched `codeList` asks for the codes and hands them to `processAccountInvitations`,
 * which saves contacts, marks what it has told and sends notices; the tests compare contacts and
 * notices. The timing test replaces the server's answers and the clock, and the last two feed
 * lists straight into the processing. The list and its poll belong to the module, so a watch has
 * to end before the next test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { listContacts } from '@/model/contacts/contact-list';
import { ServerClient } from '@/net/api/client/server-client';
import type { ServerEvent } from '@/net/events/server-events';
import { incomingLinks } from '@/platform/incoming-links.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { registeredPerson } from '../../../server/testing/test-person';
import { accountServerBeforeEach, register, takePhone } from '../account.fixture';
import { captureInvitationLink, pendingInvitationLink } from '../opening-link';
import { syncAccount } from '../vault/vault-sync';
import { codeList } from './code-list';
import { readContactCodes } from './contact-code';
import { acceptInvitation } from './invitation-answer';
import { processAccountInvitations, watchInvitationNotices } from './invitation-progress';
import { issueContactCode } from './own-code';

const server = accountServerBeforeEach();
let endWatch = () => {};
afterEach(() => {
  // Ends the poll while its timer still belongs to the clock that made it; only then does the real
  // clock return.
  endWatch();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Anna's phone, on which the app is open, and what it says. */
async function annasPhone(): Promise<string[]> {
  await register(server);
  const notices: string[] = [];
  const endNotices = watchInvitationNotices((text, name) => notices.push(text.replace('{0}', name ?? '')));
  // The empty listener starts the poll, without which `codeList.client()` has nothing to speak
  // through. The account must exist by then, or opening the client fails.
  const endList = codeList.watch(() => {});
  endWatch = () => {
    endNotices();
    endList();
  };
  return notices;
}

const boris = () => registeredPerson('Борис', server.running);

test('whoever enters the code becomes a contact, once', async () => {
  const notices = await annasPhone();
  const peer = await boris();
  const code = await issueContactCode(await codeList.client(), 'Анна');
  expect(await issueContactCode(await codeList.client(), 'Анна')).toMatchObject({ id: code.id, code: code.code });

  expect((await peer.post('/api/contact-codes/ready', { token: code.setupToken, name: peer.name })).status).toBe(200);
  await codeList.refresh();
  // The second question meets the same state; the stored mark `ready:<id>:<accountId>` keeps the
  // notice from coming twice.
  await codeList.refresh();
  await peer.post('/api/contact-codes/claim', { code: code.code, name: peer.name, automatic: true });
  await codeList.refresh();
  await codeList.refresh();
  expect(await listContacts()).toMatchObject([{ publicKey: peer.key, name: 'Борис', accountId: peer.accountId }]);
  expect(notices).toEqual(['Борис принял(а) приглашение и ожидает код.', 'Пользователь Борис успешно добавлен.']);
  // What was acted on travels with the profile: other phones say nothing again.
  await syncAccount();

  const next = await issueContactCode(await codeList.client(), 'Анна');
  expect(next).toMatchObject({ state: 'ready' });
  expect(next.id).not.toBe(code.id);
});

test('a storage that fails once keeps nobody from becoming a contact', async () => {
  await annasPhone();
  const peer = await boris();
  const { code } = await issueContactCode(await codeList.client(), 'Анна');
  // Whichever read meets the error, `refresh` must still resolve: each question is chained to the
  // one before, so a single rejection would stop all later ones.
  vi.spyOn(keyValueStore, 'getItem').mockRejectedValueOnce(new Error('Disk I/O error'));
  await codeList.refresh();
  await peer.post('/api/contact-codes/claim', { code, name: peer.name, automatic: true });
  await codeList.refresh();
  expect(await listContacts()).toMatchObject([{ publicKey: peer.key }]);
});

test('where the server tells of changes it is asked once a minute, and soon after one or a failure', async () => {
  await register(server);
  let tell = (_event: ServerEvent) => {};
  vi.spyOn(ServerClient.prototype, 'watchEvents').mockImplementation(listener => {
    tell = listener;
    return () => {};
  });
  const asked = vi.spyOn(ServerClient.prototype, 'contactCodes').mockResolvedValue({ items: [] });
  vi.useFakeTimers();
  endWatch = codeList.watch(() => {});
  const asksWithin = async (seconds: number) => {
    asked.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return asked.mock.calls.length;
  };
  // Without events the pause is 5 seconds: questions at 0, 5, 10, 15 and 20.
  expect(await asksWithin(21)).toBe(5);
  // Any event but a disconnection shows that the server announces changes. This one also brings a
  // question at 25, after which the pause is 60 seconds: the next comes at 85, just as the 58
  // seconds from 27 end.
  tell({ type: 'ready' });
  await asksWithin(6);
  expect(await asksWithin(58)).toBe(1);
  tell({ type: 'changed', topic: 'groups' });
  expect(await asksWithin(10)).toBe(0);
  // The last question was 10 seconds ago, longer than the short pause, so this one goes out at
  // once.
  tell({ type: 'changed', topic: 'personal' });
  expect(await asksWithin(0)).toBe(1);
  codeList.noteFailure('Failed to fetch');
  expect(await asksWithin(6)).toBe(1);
  expect(codeList.snapshot().failure).toBe('');
  // Back to short pauses: from 101 to 122 there are questions at 105, 110, 115 and 120.
  tell({ type: 'disconnected' });
  expect(await asksWithin(21)).toBe(4);
});

test('the link to a code that somebody else has used is offered no longer', async () => {
  const notices = await annasPhone();
  captureInvitationLink();
  const [peer, quickest] = [await boris(), await boris()];
  const request = { id: '1'.repeat(32), name: peer.name, automatic: true };
  const { code, setupToken } = (await peer.post('/api/contact-codes/create', request)).body;
  incomingLinks.open(`rivu://invite#invite=${setupToken}`);
  await quickest.post('/api/contact-codes/claim', { code, name: quickest.name, automatic: true });
  // The refusal has status 410, so `acceptInvitation` drops the link and announces the server's
  // message instead of throwing.
  await acceptInvitation(pendingInvitationLink()!);
  expect(pendingInvitationLink()).toBeNull();
  expect(notices).toEqual(['Приглашение уже использовано или устарело. Попросите новое.']);
});

/**
 * The repeated digit gives the id 32 and the key 64 hex characters; with other lengths the reader
 * would drop the item or its peer.
 */
const accepted = (digit: string, name: string) => ({
  id: digit.repeat(32),
  state: 'accepted',
  autoAccept: true,
  peer: { publicKey: digit.repeat(64), name },
});
const namesOfContacts = async () => (await listContacts()).map(({ name }) => name);

test('a card that no list takes keeps nobody else out', async () => {
  const notices = await annasPhone();
  const items = readContactCodes({
    items: [{ id: 'no id', state: 'accepted' }, accepted('1', '🦊'.repeat(25)), accepted('2', 'Вера')],
  });
  await expect(processAccountInvitations(items)).rejects.toThrow('Неверные данные контакта.');
  expect(await namesOfContacts()).toEqual(['Вера']);

  // The entry without a proper id was left out, so index 0 is the refused card. It got no mark and
  // is tried again, while Вера's mark keeps her from being announced twice.
  items[0]!.peer!.name = 'Лиса';
  await processAccountInvitations(items);
  expect(await namesOfContacts()).toEqual(['Лиса', 'Вера']);
  expect(notices).toEqual(['Пользователь Вера успешно добавлен.', 'Пользователь Лиса успешно добавлен.']);
});

test('the list of one profile makes no contacts for another', async () => {
  await register(server);
  const identity = await getIdentity();
  await takePhone();
  await register(server);
  const items = readContactCodes({ items: [accepted('1', 'Вера')] });
  const changed = 'Профиль изменился. Откройте его снова.';
  await expect(processAccountInvitations(items, { identity })).rejects.toThrow(changed);
  // No identity is given here, so `shouldProcess` alone stops the run, before anything is saved.
  await expect(processAccountInvitations(items, { shouldProcess: () => false })).rejects.toThrow(changed);
  expect(await listContacts()).toEqual([]);
});
