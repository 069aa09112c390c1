/*
 * Checks how finished videos and waiting jobs from the share sheet get into chats, with a real
 * conversation over a simulated relay and server and a fake native module. `start` builds all of
 * it for one profile and hands out `video` and `text`, which make valid records that a test then
 * spoils in one place. Tests put such records into `native.videos` or `native.waiting`, call `run`
 * and look at the chat's messages and at what the native side still holds. The last test reads a
 * file in parts without any chat.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createRelay, plan } from '@/chat/media/streaming/transfer.fixture';
import { mediaV2PairEpoch } from '@/chat/media/transfer/transfer-guard';
import { startVideoChat, videoDevice, videoServer } from '@/chat/media/video-chat.fixture';
import { idOf, newFriend } from '@/chat/personal/conversation/conversation.fixture';
import { importSystemShareMediaV2 } from '@/chat/personal/media/outgoing/shared-video';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { createShareImport, sharedBytes } from './share-import';

/**
 * The factory given to `vi.mock` runs before the module's own constants are set, so the map it
 * uses has to be hoisted with it.
 */
const groups = vi.hoisted(() => new Map<string, object>());
vi.mock('@/chat/groups/runtime/group-runtime', async importOriginal => ({
  ...(await importOriginal<object>()),
  // Only the lookup of the group runtime is replaced; the rest of that module stays real. A test
  // makes a group known by putting it into the map.
  retainedGroupRuntime: () => ({ conversations: groups }),
}));

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function start() {
  const relay = createRelay();
  const { chat, identity } = await startVideoChat(videoServer(newFriend(), relay), videoDevice(relay));
  const owner = identity.publicKey;
  // The final record carries the actual bytes and segments in place of the reserved ones, so these
  // two are taken out of the plan.
  const { reservedBytes: _, maxSegments: __, ...facts } = plan;
  const checkpoint = { protocol: 'pair-v2', epoch: mediaV2PairEpoch(chat) };
  // `more` replaces fields of the outer record and `result` those of `final`. That lets a test
  // make the two halves disagree, while `open` keeps the values of the plan.
  const video = (id: string, more: object = {}, result: object = {}) => {
    const address = { v: 2, id, sender: owner, recipient: chat.peer, kind: 'video', checkpoint };
    return {
      v: 2,
      owner,
      fileId: idOf(8),
      target: { id: chat.peer, epoch: checkpoint.epoch },
      transferId: id,
      time: 1000,
      caption: '',
      open: { ...address, ...plan },
      final: { ...address, ...facts, actualBytes: 6000, actualSegments: 3, digest: 'd'.repeat(64), ...result },
      ...more,
    };
  };
  const text = (id: string, more: object = {}) => {
    const packet = { ...chat.packet('text', { text: 'From another app' }, id), time: 1000 };
    const target = { kind: 'peer', id: chat.peer, epoch: chat.pairGeneration };
    return { v: 1, owner, id, time: 1000, target, header: seal(packet, identity, randomBytes), ...more };
  };

  // The methods read `native.waiting` afresh at each call, so a test can replace the list after
  // `start`, and see by what is left which jobs were removed.
  const native = {
    videos: [] as object[],
    waiting: [] as { id: string }[],
    setContext: async () => {},
    jobs: async () => JSON.stringify(native.waiting),
    remove: async (_: string, id: string) => {
      native.waiting = native.waiting.filter(job => job.id !== id);
    },
    readPart: vi.fn(async (..._: unknown[]): Promise<string | null> => null),
    wirePart: async () => null,
    // A first page has an empty cursor and gets the whole list; a call with a cursor gets an empty
    // page, which ends the paging.
    mediaV2Completions: async (_: string, cursor: string) => JSON.stringify(cursor ? [] : native.videos),
    markMediaV2Imported: vi.fn(async () => {}),
  };
  const dialogs = new Map([[chat.peer, { initialized: true, conversation: chat }]]);
  const hub = { publicKey: owner, dialogs } as unknown as Messenger;
  const imports = createShareImport(native);
  const run = (isCurrent = () => true) => imports.run(hub, isCurrent, async () => {});
  return { chat, owner, native, run, video, text };
}

test('a shared video that has left already gets its card once, also after it was deleted', async () => {
  const { chat, native, run, video } = await start();
  native.videos = [video(idOf(1))];
  expect(await run()).toBe(false);
  expect(chat.messages).toMatchObject([
    { id: idOf(1), from: 'me', status: 'queued', text: 'Видео', mediaV2: { state: 'final', actualBytes: 6000 } },
  ]);
  await run();
  // The fake keeps its list after a video was marked, so the second run meets the same one again:
  // it is marked a second time, but there is still one message.
  expect([chat.messages.length, native.markMediaV2Imported.mock.calls.length]).toEqual([1, 2]);
  await chat.deleteMessages([{ id: idOf(1), from: 'me' }], 'me');
  // A third run brings the same completion once more, and the deleted card must not come back by
  // it.
  await run();
  expect(chat.messages.filter(({ deleted }) => !deleted)).toEqual([]);
});

test('what belongs to another video, chat or profile is refused', async () => {
  const { chat, owner, native, run, video } = await start();
  const other = 'Итог системной отправки относится к другому видео.';
  // The first two fail on the owner and on the target. The next three have an outer id, a duration
  // or a number of segments that does not fit what was opened, and the last has a poster under
  // another id.
  const cases: [object, string][] = [
    [video(idOf(1), { owner: chat.peer }), 'Повреждён итог системной отправки видео.'],
    [video(idOf(1), { target: { id: owner, epoch: idOf(2) } }), 'Повреждён итог системной отправки видео.'],
    [video(idOf(1), { transferId: idOf(2) }), other],
    [video(idOf(1), {}, { durationMs: 1000 }), other],
    [video(idOf(1), {}, { actualSegments: plan.maxSegments + 1 }), other],
    [video(idOf(1), { poster: { v: 1, id: idOf(2), digest: 'd'.repeat(64), image: '' } }), 'Локальный кадр'],
  ];
  for (const [raw, failure] of cases) {
    await expect(importSystemShareMediaV2(chat, raw)).rejects.toThrow(failure);
  }
  // Through the whole run the same refusal does not throw: it resolves with true, so that another
  // run follows, and the video is not marked as imported.
  native.videos = [cases[0]![0]];
  expect(await run()).toBe(true);
  expect([chat.messages, native.markMediaV2Imported.mock.calls]).toEqual([[], []]);
});

test('shared texts come in order; foreign jobs stay, and a failing one holds back those behind it', async () => {
  const { chat, native, run, text } = await start();
  const foreign = text(idOf(1), { owner: chat.peer });
  // It names a file of 10 bytes, but `readPart` gives null, so reading it throws and the jobs stop
  // there.
  const broken = text(idOf(3), { file: { kind: 'image', bytes: 10 } });
  native.waiting = [foreign, text(idOf(2)), broken, text(idOf(4))];
  // A run that is no longer current ends before it asks for any job, so all four stay.
  await run(() => false);
  expect(native.waiting).toHaveLength(4);
  await run();
  expect(chat.messages.map(({ id }) => id)).toEqual([idOf(2)]);
  // The foreign job was passed over without stopping the others. The fourth is in order itself,
  // but stands behind the broken third and was not reached.
  expect(native.waiting.map(({ id }) => id)).toEqual([idOf(1), idOf(3), idOf(4)]);
});

test('a group gets what was shared into it, and a file that it has already is not read again', async () => {
  const { native, run, text } = await start();
  const importSystemShare = vi.fn(async () => {});
  groups.set(idOf(9), { importSystemShare });
  const [here, unknown] = [idOf(9), idOf(8)].map(id => ({ kind: 'group', id }));
  const file = { kind: 'image', bytes: 10 };
  // `readPart` gives null here, so the second job could not be imported if its file were read.
  // `complete` spares it that, and the group gets undefined for the bytes.
  native.waiting = [text(idOf(1), { target: unknown }), text(idOf(2), { target: here, file, complete: true })];
  await run();
  expect(importSystemShare.mock.lastCall).toMatchObject([{ id: idOf(2) }, undefined, expect.any(Function)]);
  expect(native.waiting.map(({ id }) => id)).toEqual([idOf(1)]);
});

test('a shared file is read in parts, and no shorter one passes for it', async () => {
  const { native, owner } = await start();
  // One full part and five bytes more: the smallest kind of case in which the last part is shorter
  // than the others.
  const size = 262_144 + 5;
  const job = { id: idOf(1), owner, file: { kind: 'file', bytes: size } };
  const parts = [Buffer.alloc(262_144, 1), Buffer.alloc(5, 2)].map(part => part.toString('base64'));
  native.readPart.mockImplementation(async (_owner, _id, index) => parts[index as number] ?? null);
  const bytes = await sharedBytes(native, job);
  expect([bytes!.length, bytes![262_143], bytes!.at(-1)]).toEqual([size, 1, 2]);
  // These four characters decode to three bytes where five are due, so the part is refused and not
  // padded with zeros.
  parts[1] = 'AAAA';
  await expect(sharedBytes(native, job)).rejects.toThrow('Invalid shared file');
  parts.pop();
  await expect(sharedBytes(native, job)).rejects.toThrow('Shared file unavailable');
});
