import { expect, test, vi } from 'vitest';
import { groupOfPhones, startFriends, startGroupPhone } from '../phones.fixture';

test('an author learns who has got and read a message, and everybody sees the reactions, on a phone that starts anew as well', async () => {
  const { server, phones } = await startFriends();
  const id = await groupOfPhones(phones);
  const [anna, boris, vera] = await Promise.all(phones.map(phone => phone.chat(id)));
  const own = () => anna!.messages[0];

  await anna!.sendText('Who comes?');
  await vi.waitFor(() => expect(own()).toMatchObject({ status: 'delivered' }));
  expect(own()!.readAt).toBeUndefined();
  for (const chat of [boris!, vera!]) {
    await chat.markRead(chat.messages.map(message => message.id));
    await chat.react(chat.messages[0]!, '👍');
  }
  const isKnown = (chat: typeof anna) => {
    const [message] = chat!.messages;
    expect(Object.keys(message?.groupReactions ?? {}).sort()).toEqual([phones[1]!.key, phones[2]!.key].sort());
    expect(message!.readAt).toBeGreaterThan(0);
  };
  await vi.waitFor(() => [anna, boris, vera].forEach(isKnown));
  expect([anna, boris, vera].map(chat => chat!.controls.length)).toEqual([0, 0, 0]);

  phones[0] = await startGroupPhone('Anna', server, phones[0]!.kill());
  isKnown(await phones[0].chat(id));
});
