import { expect, test, vi } from 'vitest';
import { newGroupFile, serveFiles } from '@/chat/groups/files/files.fixture';
import { groupOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { mediaPrefix } from '../../chat/groups/sending/blob-space';
import { hydrateGroupsForBackup } from './group-hydration';

const running = vi.hoisted(() => ({ hub: undefined as GroupHub | undefined }));
vi.mock('@/chat/groups/runtime/group-runtime', async importOriginal => ({
  ...(await importOriginal<object>()),
  retainedGroupRuntime: () => running.hub,
}));

test('files that nobody has any more, or that aren’t what they claim to be, are named by their group, and hold up no backup; a broken connection does', async () => {
  const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
  const { chat, hub, server } = await newGroupChat(anna, groupOf([anna, boris]));
  running.hub = hub;
  const [there, uploading, lapsed, lost, wrong, sealedWrong] = (await Promise.all(
    [1, 2, 3, 4, 5, 6].map(number => newGroupFile(chat, number, boris, 2, 10)),
  )) as [GroupFile, GroupFile, GroupFile, GroupFile, GroupFile, GroupFile];
  const served = serveFiles(server, [there, uploading, wrong, sealedWrong]);
  served.uploaded[uploading.message.remote!.wireId] = [];
  lapsed.message.remote!.expiresAt = 5;
  wrong.message.attachment!.digest = 'f'.repeat(64);
  sealedWrong.message.remote!.payloadKey = 'd'.repeat(64);
  const { remote: _, mediaDownload: __, ...ofThisPhone } = lost.message;
  await chat.commit([
    there.message,
    uploading.message,
    lapsed.message,
    ofThisPhone,
    wrong.message,
    sealedWrong.message,
  ]);

  expect(await hydrateGroupsForBackup(hub.identity, {})).toEqual(Array(4).fill('Friends'));
  expect(await hub.storage.blobGet(`${mediaPrefix(chat, there.message)}part:0`)).not.toBeNull();

  const another = await newGroupFile(chat, 7, boris, 2, 10);
  await chat.commit([another.message]);
  server.answers['/api/groups/history/files/status'] = () => {
    throw new Error('No connection');
  };
  await expect(hydrateGroupsForBackup(hub.identity, {})).rejects.toThrow('No connection');
});

type GroupFile = Awaited<ReturnType<typeof newGroupFile>>;
