import { expect, test } from 'vitest';
import { copyOfDevice, device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { type ChallengeDraft, saveChallengeDraft } from '@/model/activities/challenge/drafts';
import type { Group } from '@/model/messages/groups/group-record';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import type { Notice } from '@/platform/notices';
import { notices } from '@/platform/notices.memory';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, type Person } from '../groups.fixture';
import { groupStorage } from '../storage/group-storage';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const people = [anna, boris, clara];

/** The group as somebody sees it who is no longer in it. */
const without = (person: Person, state: Group['state'], revision: number) =>
  groupOf(people, {
    state,
    revision,
    members: groupOf(people).members.filter(member => member.publicKey !== person.publicKey),
  });

/** A chat with a message, a file, a text that was never stored, one that is being written, and a challenge that isn't out yet. */
async function busyChat() {
  const { hub, server, chat } = await newGroupChat(anna, groupOf(people));
  await chat.commit([messageOf(1, boris, 2, { text: 'A secret' })]);
  await groupStorage.blobSet(`${chat.blobPrefix}${boris.publicKey}:${idOf(1)}:part:0`, 'A file');
  const row = { ...messageOf(2, anna, 1), text: 'Unsent' };
  await groupStorage.change(chat.unsavedTexts.composerRecoveryKey, () =>
    JSON.stringify([{ binding: chat.epoch, row }]),
  );
  const draft = { v: 1, text: 'A draft', stamp: '1' } as const;
  await composerDrafts.save({ owner: anna.publicKey, target: `group:${chat.summary.id}` }, draft);
  await saveChallengeDraft(chat, { participants: ['A secret'] } as unknown as ChallengeDraft);
  return { hub, server, chat };
}

const notice = { id: 'notice', title: 'Boris', body: 'A secret' } as Notice;

/** What of the group can still be read on this device. */
function remains(): string[] {
  const texts = [...device.disk, ...device.blobs].filter(([, text]) => text !== null);
  return texts
    .filter(
      ([key, text]) =>
        /A secret|A file|Unsent/.test(text!) || key.startsWith('group-file:') || /composer-draft/.test(key),
    )
    .map(([key]) => key);
}

test('who has left keeps nothing of the group, wherever the app was killed', async () => {
  const { hub, server } = await busyChat();
  expect(remains().length).toBeGreaterThanOrEqual(4);
  hub.close();
  const before = copyOfDevice();
  server.groups = [without(anna, 'left', 2)];
  let isKilled = true;
  for (let landed = 0; isKilled; landed++) {
    resetDevice(before);
    notices.drawer.set('notice', { ...notice, data: { groupId: idOf(100) } });
    const first = await newHub(server.client);
    isKilled = (await withFailingWrite(landed, 'killed', () => first.initialize())) > landed;
    first.close();
    const next = await newHub(server.client);
    await next.initialize();
    expect(next.groups).toMatchObject([{ state: 'left' }]);
    expect([landed, remains(), notices.drawer.size]).toEqual([landed, [], 0]);
    if (!isKilled) expect(landed).toBeGreaterThan(4);
  }
});
