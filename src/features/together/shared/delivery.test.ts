import { expect, test, vi } from 'vitest';
import { type GroupPhone, personOf, startFriends, startGroupPhone } from '@/chat/groups/phones.fixture';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { parseTogetherSharedCard } from '@/model/activities/shared-cards/card-text';

const titlesAt = async (phone: GroupPhone, from: GroupPhone) =>
  (await phone.texts(from)).flatMap(text => parseTogetherSharedCard(text)?.title ?? []).sort();

const timesAt = async (phone: GroupPhone, from: GroupPhone) =>
  (await phone.dialog(from)).messages.flatMap(({ text, time }) => (parseTogetherSharedCard(text) ? time : []));

/** What a sign-in brings to a new phone. */
const SIGNED_IN = /^roda\.(?:account|auth|contacts|preferences|server-access)\./;

test('everybody in a room gets one card for each surprise, though the app is killed and the phone replaced', async () => {
  const { server, phones } = await startFriends();
  const [, boris, vera] = phones;
  const { id } = await phones[0].groups.createTogether('surprise', 'c'.repeat(32), 'A surprise', [
    personOf(boris),
    personOf(vera),
  ]);
  const participants = phones.map(({ key }) => key).sort();
  const plan = (title: string) =>
    encodeExperiment({ v: 1, kind: 'start', tool: 'surprise', title, note: '', items: ['Cake'], participants });

  const start = async (content: DeviceContent) => {
    phones[0] = await startGroupPhone('Anna', server, content);
    for (const other of [boris, vera]) await phones[0].dialog(other);
    const { keepSharedCards } = await import('./delivery');
    return { room: await phones[0].chat(id), deliver: () => keepSharedCards(phones[0].hub, phones[0].groups) };
  };

  const titles: string[] = [];
  for (const writes of [1, 2, 3, 4, 5, 6, 8, 10, 12]) {
    const { room, deliver } = await start(phones[0].kill());
    const title = `Before ${writes}`;
    titles.push(title);
    await room.sendText(plan(title));
    const killed = phones[0].killAfter(writes);
    deliver();
    await killed;
  }

  // The rooms come from the server, and what was said to each of them doesn't.
  for (const phone of ['old', 'new']) {
    const content = phones[0].kill();
    if (phone === 'new') for (const key of content.disk.keys()) if (!SIGNED_IN.test(key)) content.disk.delete(key);
    const { deliver } = await start(content);
    const delivery = deliver();
    for (const other of [boris, vera]) {
      await vi.waitFor(async () => expect(await titlesAt(phones[0], other)).toEqual(titles.sort()));
      // What it has sent before this has arrived, too.
      await (await phones[0].dialog(other)).conversation.sendText(phone);
      await vi.waitFor(async () => expect(await other.texts(phones[0])).toContain(phone));
      expect(await titlesAt(other, phones[0])).toEqual(titles);
      expect(await timesAt(phones[0], other)).toEqual(await timesAt(other, phones[0]));
    }
    delivery.close();
  }
});

test('whoever the card is taken back from leaves the room, and the others stay', async () => {
  const { server, phones } = await startFriends();
  const [, boris, vera] = phones;
  const anna = await startGroupPhone('Anna', server, phones[0].kill());
  const { keepSharedCards } = await import('./delivery');
  const { id } = await anna.groups.createTogether('surprise', 'c'.repeat(32), 'A surprise', [
    personOf(boris),
    personOf(vera),
  ]);
  const participants = phones.map(({ key }) => key).sort();
  const title = 'For Vera';
  await (await anna.chat(id)).sendText(
    encodeExperiment({ v: 1, kind: 'start', tool: 'surprise', title, note: '', items: ['Cake'], participants }),
  );
  for (const other of [boris, vera]) await anna.dialog(other);
  const delivery = keepSharedCards(anna.hub, anna.groups);
  const membersAt = async (phone: GroupPhone) => {
    await phone.groups.refresh(true);
    return phone.groups.groups.filter(({ state }) => state === 'active').flatMap(({ members }) => members.length);
  };
  const takeBack = async (from: GroupPhone, scope: 'me' | 'all') => {
    await vi.waitFor(async () => expect(await titlesAt(from, anna)).toEqual([title]));
    const { conversation } = await anna.dialog(from);
    const card = conversation.messages.find(({ text }) => parseTogetherSharedCard(text))!;
    await conversation.deleteMessages([card], scope);
    delivery.update();
  };
  await takeBack(boris, 'me');
  await takeBack(vera, 'all');
  await vi.waitFor(async () => expect(await membersAt(vera)).toEqual([]));
  expect(await membersAt(boris)).toEqual([2]);
  delivery.close();
});
