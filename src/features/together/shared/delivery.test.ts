import { expect, test, vi } from 'vitest';
import { type GroupPhone, personOf, startFriends, startGroupPhone } from '@/chat/groups/phones.fixture';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { parseTogetherSharedCard } from '@/model/activities/shared-cards/card-text';

const titlesAt = async (phone: GroupPhone, from: GroupPhone) =>
  (await phone.texts(from)).flatMap(text => parseTogetherSharedCard(text)?.title ?? []).sort();

test('everybody in a room gets one card for each surprise, also when the app is killed meanwhile', async () => {
  const { server, phones } = await startFriends();
  const [, boris, vera] = phones;
  const { id } = await phones[0].groups.createTogether('surprise', 'c'.repeat(32), 'A surprise', [
    personOf(boris),
    personOf(vera),
  ]);
  const participants = phones.map(({ key }) => key).sort();
  const plan = (title: string) =>
    encodeExperiment({ v: 1, kind: 'start', tool: 'surprise', title, note: '', items: ['Cake'], participants });

  const titles: string[] = [];
  for (const writes of [1, 2, 3, 4, 5, 6, 8, 10, 12, Number.POSITIVE_INFINITY]) {
    phones[0] = await startGroupPhone('Anna', server, phones[0].kill());
    const [anna] = phones;
    const { keepSharedCards } = await import('./delivery');
    const title = `Before ${writes}`;
    titles.push(title);
    const room = await anna.chat(id);
    await room.sendText(plan(title));
    for (const other of [boris, vera]) await anna.dialog(other);
    if (writes < Number.POSITIVE_INFINITY) {
      const killed = anna.killAfter(writes);
      keepSharedCards(anna.hub, anna.groups);
      await killed;
    } else {
      const delivery = keepSharedCards(anna.hub, anna.groups);
      const all = titles.sort();
      for (const other of [boris, vera]) {
        await vi.waitFor(async () => expect(await titlesAt(other, anna)).toEqual(all), 20_000);
      }
      delivery.close();
    }
  }
}, 120_000);
