/*
 * Sends videos from the made-up encoder through a group chat, with a fake server that stores the
 * sealed parts in memory. The first tests let single requests fail or change the group meanwhile,
 * and look at which requests were made and what is left on the device. The last two copy or cut
 * off the device's storage in the middle of a send, start a new hub on what remains, and check
 * that the video is either whole or gone.
 */
import { expect, test } from 'vitest';
import { begunInThisRun } from '@/chat/groups/sending/begun-files';
import { copyOfDevice, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { openGroupPayload } from '@/model/messages/groups/group-wire';
import type { ServerClient } from '@/net/api/client/server-client';
import { BATCHES } from '../../media/file.fixture';
import { groupOf, newGroupChat, newHub, newPerson, refusal } from '../groups.fixture';
import { newEncoder, PART } from './encoder.fixture';

const [anna, boris, vera] = [newPerson('Anna'), newPerson('Boris'), newPerson('Vera')];
const group = groupOf([anna, boris]);
const START = '/api/groups/history/files/start';
const SEND = '/api/groups/history/send';

type Start = { stream?: string; id: string; bytes: number };

/** A server that takes videos while they are made. `refused` fails one kind of request with a status. */
async function start(refused: { [step: string]: number } = {}, size = 2 * PART + 9) {
  const opened = await newGroupChat(anna, group);
  const { chat, hub, server } = opened;
  hub.groupVideoStream = true;
  const stored = new Map<string, Map<number, { nonce: string; ciphertext: string }>>();
  // Reads the object at each request, so a step can be opened again during a test, as finish does
  // with parts.
  const requireOpen = (step: string) => {
    if (refused[step]) throw refusal(refused[step]);
  };
  const partsOf = (id: string) => stored.get(id) ?? stored.set(id, new Map()).get(id)!;
  server.answers[START] = ({ body }) => {
    // The request of an ordinary upload names no stream, and is listed as start.
    const { stream = 'start', id } = body as Start;
    requireOpen(stream);
    if (stream === 'finish') {
      // Whatever kept the parts out is over when the rest is sent.
      delete refused.parts;
      return { ok: true };
    }
    // A reservation is accepted only while this list is empty, as it is for a new id. Later it
    // tells which parts are already here.
    const uploaded = [...partsOf(id).keys()];
    return { groupVideoStream: 1, groupFilePartUpload4: 1, committed: false, uploaded, ...BATCHES };
  };
  server.answers[SEND] = () => ({ seq: 1, createdAt: 5, expiresAt: 9e12 });
  const putGroupFileParts: ServerClient['putGroupFileParts'] = async (_group, id, parts) => {
    requireOpen('parts');
    for (const { part, ...sealed } of parts) partsOf(id).set(part, sealed);
    return { ok: true, uploaded: parts.map(({ part }) => part) };
  };
  Object.assign(server.client, { putGroupFileParts, supportsGroupFourPartUpload: true });
  const encoder = newEncoder(size);
  // Reserved before the send, so that a test can cancel it while the video is being made.
  const intent = chat.reserveOutgoing();
  const send = (openSource = async () => encoder.source, signal = new AbortController().signal) =>
    chat.sendStreamingGroupVideo(openSource, 'Look', {}, () => {}, intent, signal);
  const steps = () => (server.sent(START) as Start[]).map(({ stream }) => stream ?? 'start');
  return { ...opened, encoder, intent, send, steps, stored };
}

// A 503 for parts only stops the live upload: the reserved name stays usable and finish is still
// asked. A failed reserve or finish makes the name unusable, so the video goes out the ordinary
// way and the reservation is discarded.
test.each<[what: string, refused: { [step: string]: number }, steps: string[]]>([
  ['leaves while it is made', {}, ['reserve', 'finish', 'start']],
  ['leaves under its reserved name when a part could not', { parts: 503 }, ['reserve', 'finish', 'start']],
  ['goes like any other when the server has no room now', { reserve: 503 }, ['reserve', 'start', 'discard']],
  ['goes like any other when its size could not be told', { finish: 429 }, ['reserve', 'finish', 'start', 'discard']],
])('a video %s', async (_, refused, steps) => {
  const opened = await start(refused);
  const { chat, encoder, server, stored } = opened;
  await opened.send();
  // Compared without order, because discard is not awaited and its place among the requests is not
  // fixed.
  expect(opened.steps().toSorted()).toEqual(steps.toSorted());
  expect(chat.messages).toMatchObject([
    { status: 'queued', text: 'Look', attachment: { mime: 'video/mp4', parts: 3 } },
  ]);
  const [{ id }] = server.sent(SEND) as [{ id: string }];
  const { payloadKey } = chat.messages[0]!.remote!;
  const parts = [...stored.get(id)!].map(([index, sealed]) => {
    const { base64 } = openGroupPayload(sealed, payloadKey!) as { base64: string };
    return [index, Buffer.from(base64, 'base64')] as const;
  });
  // The map keeps the order of arrival, so the parts are sorted by index before they are joined.
  const joined = Buffer.concat(parts.toSorted(([one], [other]) => one - other).map(([, bytes]) => bytes));
  expect(Buffer.compare(joined, encoder.film)).toBe(0);
  expect([encoder.isClosed(), await chat.hub.storage.get(chat.begunFiles.key)]).toEqual([true, null]);
});

// A 400 is not one of the failures that pass, so it ends the send instead of leading to an
// ordinary upload. Both group cases raise the revision, but only the first changes the members,
// and each has its own error.
test.each<[what: string, spoil: (opened: Awaited<ReturnType<typeof start>>) => unknown, failure: string]>([
  [
    'the server refuses it',
    ({ server }) =>
      Object.assign(server.answers, {
        [START]: () => {
          throw refusal(400);
        },
      }),
    'No.',
  ],
  [
    'somebody joins meanwhile',
    ({ chat }) => {
      chat.summary = { ...groupOf([anna, boris, vera]), revision: 2 };
    },
    'GroupAudienceChangedError',
  ],
  [
    'the group gets another title meanwhile',
    ({ chat }) => {
      chat.summary = { ...chat.summary, revision: 2 };
    },
    'GroupRevisedError',
  ],
  ['it is given up', ({ intent }) => intent.cancel(), 'Общий чат закрыт.'],
])('nothing stays of a video when %s', async (_, spoil, failure) => {
  const opened = await start();
  const { chat, encoder } = opened;
  // Runs before each piece, so the group changes or the intent is cancelled when the upload has
  // already begun.
  encoder.before = () => spoil(opened);
  const given = opened.send(async () => {
    // The refusal has to be in place before the reservation is asked for; the first piece could be
    // too late.
    if (failure === 'No.') await spoil(opened);
    return encoder.source;
  });
  expect(String(await given.catch(error => error))).toContain(failure);
  expect([chat.messages, await attachmentBlobs.keys(chat.blobPrefix)]).toEqual([[], []]);
  expect([encoder.isClosed(), await chat.hub.storage.get(chat.begunFiles.key)]).toEqual([true, null]);
  if (failure !== 'No.') expect(opened.steps()).toEqual(['reserve', 'discard']);
});

test('a video is not made in vain when somebody has joined while it waited for its turn', async () => {
  const { chat, send, steps } = await start();
  chat.summary = { ...groupOf([anna, boris, vera]), revision: 2 };
  await expect(send()).rejects.toThrow('Состав чата изменился.');
  // The members are compared before anything is asked of the server, so not even a reservation is
  // made.
  expect(steps()).toEqual([]);
});

test('after a kill nothing stays of a video whose message was not stored', async () => {
  const { chat, server, encoder, send } = await start({}, 3 * PART);
  const isStored = async () => (await attachmentBlobs.keys(chat.blobPrefix)).length > 0;
  const killed = new Promise<ReturnType<typeof copyOfDevice>>(resolve => {
    encoder.before = async at => {
      // Pieces are 100,000 bytes and 2 * PART is 524,288, so the first to stop here is the one at
      // 600,000. By then two parts are full and the first batch has been handed over.
      if (at <= 2 * PART) return;
      await expect.poll(isStored).toBe(true);
      resolve(copyOfDevice());
      // Never resolves, so the old run stays stuck and can't clean up after itself as a living one
      // would.
      await new Promise(() => {});
    };
  });
  void send();
  resetDevice(await killed);
  // This lives in the memory of the module, which a real kill would empty but a test in one
  // process keeps.
  begunInThisRun.clear();
  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  await expect.poll(() => reopened.begunFiles.areCleared).toBe(true);
  expect([reopened.messages, await isStored(), await next.storage.get(chat.begunFiles.key)]).toEqual([[], false, null]);
});

// Each round lets one more write land before the kill, starting with none. The loop ends with the
// first round that needed no more writes than were allowed, so every point of the send is tried
// once.
test('a kill at any write leaves the whole video, which is sent after the next start, or nothing of it', async () => {
  const outcomes = new Set<string>();
  for (let landed = 0, isOver = false; !isOver; landed++) {
    const { chat, hub, server, encoder, send, stored } = await start();
    isOver = (await withFailingWrite(landed, 'killed', send)) <= landed;
    // The old hub must not go on working beside the new one on the same device.
    hub.close();
    begunInThisRun.clear();
    const next = await newHub(server.client);
    await next.initialize();
    const reopened = next.conversations.get(group.id)!;
    await expect.poll(() => reopened.begunFiles.areCleared).toBe(true);
    await reopened.flush();
    // Also true at once when there is no message, which is the outcome checked in the else branch.
    await expect.poll(() => reopened.messages.every(({ status }) => status === 'queued')).toBe(true);
    const [message] = reopened.messages;
    if (message) {
      const { bytes } = await reopened.attachmentData(message);
      // The default size of 2 * PART + 9 bytes makes three parts, the last of nine bytes, and the
      // server must hold all of them under the id of the message.
      expect([Buffer.compare(bytes, encoder.film), stored.get(message.remote!.wireId)?.size]).toEqual([0, 3]);
    } else expect(await attachmentBlobs.keys(chat.blobPrefix)).toEqual([]);
    expect(await next.storage.get(chat.begunFiles.key)).toBe(null);
    outcomes.add(message ? 'sent' : 'nothing');
  }
  // Both outcomes must have occurred, or the loop would pass even if no kill ever left a video to
  // send.
  expect(outcomes.size).toBe(2);
});
