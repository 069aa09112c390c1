/*
 * Checks how the texts of a group chat leave, against a scripted server and a simulated disk.
 * `start` opens Anna's chat and installs a server answer that takes messages; a test then swaps
 * that answer, the server's group or the clock, or lets a write fail. Closing the hub and opening
 * a new one on the same client plays a restart of the app. What arrived is judged from the request
 * bodies, which `readAs` opens with the keys of one member.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { device, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { decodeGroupArchive } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ComposerSubmission } from '../../outgoing-intent';
import { AUDIENCE_CHANGED } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import {
  groupOf,
  idOf,
  newGroupChat,
  newHub,
  newPerson,
  type Person,
  refusal,
  type scriptedServer,
} from '../groups.fixture';
import { writtenForOthers } from './waiting-messages';

/**
 * Dora is not in `group`: tests bring her in by giving the server another group with a higher
 * revision.
 */
const [anna, boris, clara, dora] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara'), newPerson('Dora')];
const group = groupOf([anna, boris, clara]);
const SEND = '/api/groups/history/send';

type Sent = { id: string; revision: number; payload: object; capsules: { recipient: string }[]; notify?: false };

/** Takes every message that was sealed for the members of now, and numbers it. */
function accepting(server: ReturnType<typeof scriptedServer>): void {
  // Each call counts from 1 again.
  let seq = 0;
  server.answers[SEND] = ({ body }) => {
    // The revision is looked up at each request, so a test changes the membership by replacing
    // `server.groups` alone. A body sealed for an older revision then gets 409.
    if ((body as Sent).revision !== server.groups[0]!.revision) throw refusal(409);
    return { seq: ++seq, createdAt: 5, expiresAt: 9e12 };
  };
}

async function start() {
  const sent = vi.fn();
  const opened = await newGroupChat(anna, group, { sent });
  accepting(opened.server);
  return { ...opened, sent, bodies: () => opened.server.sent(SEND) as Sent[] };
}

/** What a member reads in a message that the server has got. */
async function readAs(person: Person, { capsules, ...row }: Sent, epoch: number, ofGroup = group) {
  // The request carries a capsule for each recipient, but a member's row holds just their own.
  const capsule = capsules.find(({ recipient }) => recipient === person.publicKey);
  const origin = {
    groupId: ofGroup.id,
    sender: anna.publicKey,
    senderEpoch: idOf(1),
    seq: 1,
    createdAt: 1,
    expiresAt: 2,
  };
  // Epochs follow the place in the group: `idOf(1)` is Anna's, `idOf(2)` Boris's, and Dora gets
  // `idOf(4)` where she takes part.
  const ownRow = { format: 2, recipient: person.publicKey, recipientEpoch: idOf(epoch), ...origin, ...row, capsule };
  const { groupStorage } = await import('../storage/group-storage');
  return (await decodeGroupArchive(ownRow, person, ofGroup.id, idOf(epoch), groupStorage.digest)).packet.data;
}

const own = (chat: GroupConversation) => chat.messages.map(({ text, status }) => [text, status]);

function submission(accepted: (id: string) => void = () => {}): ComposerSubmission {
  return { draft: { owner: '', target: 'group:', stamp: 'draft-1' }, accepted };
}

test('a text reaches every member, and is kept with its place on the server', async () => {
  const { chat, bodies, sent } = await start();
  await chat.sendText('  Hello ');
  const [body] = bodies();
  // The author is among the readers: Anna needs a capsule of her own to read her message from the
  // server.
  for (const [place, member] of [anna, boris, clara].entries()) {
    expect(await readAs(member, body!, place + 1)).toMatchObject({ text: 'Hello' });
  }
  // `recipients` names the others only, although the author had a capsule too.
  expect(chat.messages).toMatchObject([
    {
      ...{ text: 'Hello', status: 'queued', author: anna.publicKey, authorName: 'Anna', from: 'me' },
      ...{ recipients: [boris.publicKey, clara.publicKey], remote: { seq: 1, wireId: body!.id, revision: 1 } },
    },
  ]);
  // The epochs of the recipients don't stay on a message that has left.
  expect(chat.messages[0]!.recipientEpochs).toBeUndefined();
  expect([sent.mock.calls.length, chat.error]).toEqual([1, '']);
});

// One text is blank, the other has 4001 letters.
test.each([' \n ', 'a'.repeat(4001)])('a text that is none takes no place (%#)', async text => {
  const { chat, bodies } = await start();
  await expect(chat.sendText(text)).rejects.toThrow('Неверное текстовое сообщение.');
  await chat.sendText('Next');
  // The single body is that of "Next": the refused text sent nothing and didn't block the
  // following one.
  expect(bodies()).toHaveLength(1);
});

test('a burst of texts keeps its order, and one that fails lets the others pass', async () => {
  const { chat, server } = await start();
  const taken: string[] = [];
  server.answers[SEND] = async ({ body }) => {
    const { text } = await readAs(boris, body, 2);
    // "Two" is refused as long as "Three" has not been taken. Its first attempt therefore fails,
    // and the retry at the end passes.
    if (text === 'Two' && !taken.includes('Three')) throw refusal(500);
    taken.push(text as string);
    return { seq: taken.length, createdAt: 5, expiresAt: 9e12 };
  };
  const texts = ['One', 'Two', 'Three'];
  await Promise.allSettled(texts.map(text => chat.sendText(text)));
  // The history keeps the order of writing, though the server takes One, Three, Two.
  expect(chat.messages.map(message => message.text)).toEqual(texts);
  const failed = chat.messages[1]!;
  expect([taken, chat.outgoingError(failed.id), chat.error]).toEqual([['One', 'Three'], 'No.', expect.any(String)]);
  await chat.retry(failed.id);
  expect([taken, chat.outgoingError(failed.id)]).toEqual([['One', 'Three', 'Two'], undefined]);
});

test('what waits leaves after a restart, as the very same message', async () => {
  const { hub, chat, server, bodies } = await start();
  server.answers[SEND] = () => {
    throw refusal(500);
  };
  await expect(chat.sendText('Hello')).rejects.toThrow('No.');
  hub.close();
  // The server accepts from here on, so the only thing that can still hold the message back is the
  // restart itself.
  accepting(server);
  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  reopened.outbox.flushOutbox();
  await vi.waitFor(() => expect(own(reopened)).toEqual([['Hello', 'queued']]));
  expect(bodies()).toHaveLength(2);
  // The whole body is equal, capsules and id included, so the stored wire was sent again. Sealing
  // anew would have given another id, as the test about a member who left shows.
  expect(bodies()[1]).toEqual(bodies()[0]);
});

test('whichever write fails, a text reaches the server as one, also when the next has left before', async () => {
  // `landed` moves the failure one write further in each round. If 3 came back each time, the
  // rounds with 0, 1 and 2 would go on, and the one with 3 would be the last, as 3 > 3 is false.
  // The checks in the body run in that last round too.
  for (let landed = 0, hasFailed = true; hasFailed; landed++) {
    const { hub, chat, server, bodies } = await start();
    hasFailed = (await withFailingWrite(landed, 'one failure', () => chat.sendText('Hello'))) > landed;
    await chat.sendText('Next');
    hub.close();
    const next = await newHub(server.client);
    await next.initialize();
    const { outbox, messages } = next.conversations.get(group.id)!;
    // Every message of the history is tried again; for those that have left already this must not
    // produce another one.
    await Promise.all(messages.map(({ id }) => outbox.retry(id)));
    // Ids are counted, not requests: the same body may arrive twice, but a message that went out
    // under two ids would make the set larger than the history.
    expect(new Set(bodies().map(({ id }) => id)).size).toBe(messages.length);
  }
});

test('a clock that is put right keeps no message waiting', async () => {
  const clock = vi.spyOn(Date, 'now');
  onTestFinished(() => clock.mockRestore());
  // The real time is read before the mock gets a fixed value.
  const now = Date.now();
  // One day ahead, in milliseconds: 24 × 60 × 60 × 1000.
  clock.mockReturnValue(now + 86_400_000);
  const { chat, server } = await start();
  server.answers[SEND] = () => {
    throw refusal(500);
  };
  await expect(chat.sendText('Hello')).rejects.toThrow('No.');
  accepting(server);
  // The failed attempt now lies a day in the future. A wait reckoned from it would last that day,
  // so the flush must not depend on it.
  clock.mockReturnValue(now);
  chat.outbox.flushOutbox();
  await vi.waitFor(() => expect(own(chat)).toEqual([['Hello', 'queued']]));
});

test('after somebody left the message is sealed anew, for those who are still there', async () => {
  const { chat, server, bodies } = await start();
  // Revision 2 holds only Anna and Boris, while the chat still seals for revision 1. The first
  // request therefore gets 409.
  server.groups = [{ ...group, revision: 2, members: group.members.slice(0, 2) }];
  await chat.sendText('Hello');
  const [first, second] = bodies();
  expect(second!.capsules.map(({ recipient }) => recipient)).toEqual([anna.publicKey, boris.publicKey]);
  // Other recipients mean another wire, with an id of its own.
  expect(second!.id).not.toBe(first!.id);
  expect(chat.messages).toMatchObject([{ status: 'queued', recipients: [boris.publicKey] }]);
});

test('what was written while somebody was invited is for them as well, and nothing from before', async () => {
  const { chat, server, bodies } = await start();
  const pendingMembers = [{ publicKey: dora.publicKey, name: 'Dora', invitedAt: 1, epoch: idOf(4) }];
  // The message was written, and has not left, when the invitation becomes known.
  server.answers[SEND] = () => {
    server.groups = [{ ...group, revision: 2, pendingMembers }];
    // Replaces this very answer, so the refusal happens once.
    accepting(server);
    throw refusal(409);
  };
  await chat.sendText('Before');
  await chat.sendText('Since');
  const readers = bodies().map(({ capsules }) => capsules.length);
  // "Before" is refused with three capsules and sent again with three, since Dora was invited
  // after it was written. "Since" has four.
  expect(readers).toEqual([3, 3, 4]);
  expect(await readAs(dora, bodies()[2]!, 4)).toMatchObject({ text: 'Since' });
});

test('nobody reads what was written before they came, unless its author says so, once for all that waits', async () => {
  const { hub, chat, server, bodies } = await start();
  // Here Dora is a full member at once, without an invitation that the chat could have seen.
  server.groups = [{ ...groupOf([anna, boris, clara, dora]), revision: 2 }];
  const texts = ['Hello', 'How are you?'];
  // Both texts must fail, so the results are collected instead of stopping at the first rejection.
  for (const sent of await Promise.allSettled(texts.map(text => chat.sendText(text)))) {
    expect(sent).toMatchObject({ reason: { message: AUDIENCE_CHANGED } });
  }
  hub.close();
  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  await reopened.sendText('Next');
  expect(own(reopened)).toEqual([...texts.map(text => [text, 'pending']), ['Next', 'queued']]);
  const ids = reopened.messages.map(({ id }) => id);
  // No reason stands below the single messages, because the question about the new audience is
  // asked once for all of them.
  expect(ids.map(id => reopened.outgoingError(id))).toEqual([undefined, undefined, undefined]);
  expect(writtenForOthers(reopened).map(({ text }) => text)).toEqual(texts);

  // Retrying one of the two is the author's consent for both.
  await reopened.retry(ids[1]!);
  await vi.waitFor(() => expect(own(reopened)).toEqual([...texts, 'Next'].map(text => [text, 'queued'])));
  const read = await Promise.all(
    bodies()
      .slice(-2)
      .map(body => readAs(dora, body, 4)),
  );
  expect(read.map(({ text }) => text)).toEqual(texts);
});

test('nobody is asked about people who have left again', async () => {
  const { hub, chat, server } = await start();
  server.groups = [{ ...groupOf([anna, boris, clara, dora]), revision: 2 }];
  await expect(chat.sendText('Hello')).rejects.toThrow(AUDIENCE_CHANGED);
  // The members are the original ones again, though the revision has moved on to 3.
  server.groups = [{ ...group, revision: 3 }];
  await hub.refresh(true);
  // The stored failure still speaks of a changed audience; as that no longer holds, the plain "not
  // delivered" text takes its place and the chat's error goes away.
  expect([chat.outgoingError(chat.messages[0]!.id), chat.error]).toEqual(['Не доставлено', '']);
});

test('a text of the composer shows before anything is written, and comes back when the app was killed', async () => {
  const { hub, chat, server, bodies } = await start();
  // A copy, as the disk itself changes during the test.
  const records = new Map(device.disk);
  const killed = withFailingWrite(1, 'killed', async () => {
    const sent = chat.sendText('Hello', undefined, {}, submission());
    // Looked at before the first `await`, so the text must show in the same turn in which it was
    // sent, with the disk still untouched.
    expect([chat.presentedMessages.map(({ text }) => text), new Map(device.disk)]).toEqual([['Hello'], records]);
    await sent;
  });
  await killed;
  const { id } = chat.presentedMessages[0]!;
  expect(chat.outgoingError(id)).toBe('The write failed');
  hub.close();

  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  // The history never got the text; it shows only because its recovery record was written.
  expect([reopened.messages, reopened.presentedMessages.map(({ text }) => text)]).toEqual([[], ['Hello']]);
  // The new run knows nothing of the failed write and gives the general reason.
  expect(reopened.outgoingError(id)).toBe('Не доставлено');
  // The recovered text still waits, and must not hold up a newer one.
  await reopened.sendText('Next', undefined, {}, submission());
  await reopened.retry(id);
  expect(bodies()).toHaveLength(2);
  // "Hello" left second but stands first.
  expect(own(reopened)).toEqual([
    ['Hello', 'queued'],
    ['Next', 'queued'],
  ]);
  // Once both texts are in the history, no recovery record may remain.
  expect(device.disk.has(chat.unsavedTexts.composerRecoveryKey)).toBe(false);
});

test('a text that comes back when others are in the group is asked about like all that waits', async () => {
  const { hub, chat, server, bodies } = await start();
  await withFailingWrite(1, 'killed', () => chat.sendText('Hello', undefined, {}, submission()));
  hub.close();
  server.groups = [{ ...groupOf([anna, boris, clara, dora]), revision: 2 }];
  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  const { id } = reopened.presentedMessages[0]!;
  // The first retry stores the text and finds that the audience has changed; the second, below,
  // counts as the consent.
  await expect(reopened.retry(id)).rejects.toThrow(AUDIENCE_CHANGED);
  expect(writtenForOthers(reopened)).toMatchObject([{ id }]);
  await reopened.retry(id);
  expect([own(reopened), bodies().at(-1)!.capsules.length]).toEqual([[['Hello', 'queued']], 4]);
});

test('a message that is deleted while it leaves is not brought back', async () => {
  const { chat, server } = await start();
  server.answers[SEND] = async () => {
    const [message] = chat.messages as [GroupMessage];
    // The deletion lands while the request is still running, before the reply is worked in.
    await chat.commit([{ ...message, deleted: true }]);
    return { seq: 1, createdAt: 5, expiresAt: 9e12 };
  };
  await chat.sendText('Hello');
  // The reply may add the place on the server, but must not restore the text.
  expect(chat.messages).toMatchObject([{ text: '', deleted: true, remote: { seq: 1 } }]);
  expect(chat.messages[0]!.remote).not.toHaveProperty('payloadKey');
});

test('with a message that could not leave, and was deleted on another phone, its failure leaves the chat', async () => {
  const { hub, chat, server } = await start();
  server.answers[SEND] = () => {
    throw refusal(404);
  };
  await expect(chat.sendText('Hello')).rejects.toThrow('No.');
  // A refresh alone keeps the error, as the message still waits. Only after the deletion does the
  // next refresh clear it.
  await hub.refresh();
  expect(chat.error).toBe('No.');
  await chat.commit([{ ...chat.messages[0]!, deleted: true }]);
  await hub.refresh();
  expect(chat.error).toBe('');
});
