import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { connectPhones, newPhone, restartableServer, startPhone } from '../phones.fixture';

test('what one changes while the phone of the other is off holds there too', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const anna = await newPhone('Anna', server);
  const boris = await newPhone('Boris', server);
  await connectPhones(anna, boris);
  const chat = (await anna.dialog(boris)).conversation!;
  const chatOfBoris = (await boris.dialog(anna)).conversation!;
  for (const text of ['One', 'Two', 'Three']) await chat.sendText(text);
  await vi.waitFor(async () => expect(await boris.texts(anna)).toEqual(['One', 'Two', 'Three']));
  const [one, two, three] = chat.messages;
  await chatOfBoris.markRead([one!.id]);
  await chatOfBoris.react({ id: two!.id, from: 'peer' }, '👍');
  await vi.waitFor(() => {
    expect(chat.messages[0]!.readAt).toBeDefined();
    expect(chat.messages[1]!.reactions?.peer?.emoji).toBe('👍');
  });

  const left = boris.kill();
  const place = { latitude: 55, longitude: 37, accuracy: 10, updatedAt: Date.now() };
  const location = await chat.locations.startLocation(place, 3_600_000, 'Here');
  await chat.locations.updateLocation(location, { ...place, updatedAt: Date.now() });
  await chat.locations.stopLocation(location);
  await chat.deleteMessages([one!, three!], 'all');
  await chat.sendText('Four');
  await chat.deleteMessages([chat.messages.at(-1)!]);
  await chat.deletions.flushMessageDeletions();

  const borisAgain = await startPhone('Boris', server, left);
  await vi.waitFor(async () => {
    const { messages } = await borisAgain.dialog(anna);
    expect(messages.map(({ text }) => text)).toEqual(['Two', 'Here']);
    expect(messages[1]!.location!.stoppedAt).toBeDefined();
  });
  anna.kill();
  borisAgain.kill();
  await server.close();
  await rm(folder, { recursive: true });
});
