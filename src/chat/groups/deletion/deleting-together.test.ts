/*
 * Plays a chat of three phones on one server and compares what each of them shows, with a dash for
 * every deleted message. One phone is killed before the deletions and started again from what it
 * left behind.
 */
import { expect, test, vi } from 'vitest';
import { type GroupPhone, groupOfPhones, startFriends, startGroupPhone } from '../phones.fixture';

test('whoever was away sees what the others see: what was deleted for all is gone, and the rest is there', async () => {
  const { server, phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const id = await groupOfPhones(phones);
  const texts = async (phone: GroupPhone) => {
    const { messages } = await phone.chat(id);
    return messages.map(({ text, deleted }) => (deleted ? '–' : text)).join();
  };
  const shows = (phone: GroupPhone, expected: string) =>
    vi.waitFor(async () => {
      // Each attempt refreshes first, and the phone's name in both arrays tells whose list was
      // wrong.
      await phone.refresh();
      expect([phone.name, await texts(phone)]).toEqual([phone.name, expected]);
    });

  const chat = await anna.chat(id);
  for (const text of ['one', 'two', 'three']) await chat.sendText(text);
  await shows(boris, 'one,two,three');
  await shows(vera, 'one,two,three');
  const left = vera.kill();

  await chat.deleteMessages([chat.messages[1]!], 'all');
  const other = await boris.chat(id);
  // Deleted for Boris alone: his list starts with two dashes, while the others keep "one".
  await other.deleteMessages([other.messages[0]!]);
  await expect(other.deleteMessages([other.messages[2]!], 'all')).rejects.toThrow('только свои сообщения');
  await chat.sendText('four');
  await shows(anna, 'one,–,three,four');
  await shows(boris, '–,–,three,four');

  const returned = await startGroupPhone('Vera', server, left);
  phones.push(returned);
  await shows(returned, 'one,–,three,four');
  await (await returned.chat(id)).deletions.clear();
  // Sent after the clearing, so it is the one text that Vera still sees.
  await chat.sendText('five');
  await shows(returned, '–,–,–,–,five');
  await shows(anna, 'one,–,three,four,five');
});
