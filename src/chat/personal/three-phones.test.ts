import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from './phones.fixture';

test('three people write to each other at once, and each chat has its own messages, whoever is killed meanwhile', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const names = ['Anna', 'Boris', 'Vera'];
  const phones: Phone[] = [];
  for (const name of names) phones.push(await newPhone(name, server));
  const pairs = [
    [0, 1],
    [1, 2],
    [2, 0],
  ] as const;
  for (const [one, other] of pairs) await connectPhones(phones[one]!, phones[other]!);

  const accepted = new Set<string>();
  const write = async (from: number, to: number, round: number) => {
    const text = `${names[from]} to ${names[to]} ${round}`;
    const { conversation } = await phones[from]!.dialog(phones[to]!);
    // What can't leave now leaves later.
    conversation.sendText(text, () => accepted.add(text)).catch(() => {});
  };
  for (let round = 0; round < 12; round++) {
    await Promise.all(pairs.flatMap(([one, other]) => [write(one, other, round), write(other, one, round)]));
    if (round === 4) {
      await server.close();
      await vi.waitFor(() => server.start());
    }
    if (round % 4 === 3) {
      const place = Math.floor(round / 4);
      const left = await phones[place]!.killAfter(round);
      phones[place] = await startPhone(names[place]!, server, left);
    }
  }

  await vi.waitFor(async () => {
    const chats: string[] = [];
    for (const [one, other] of pairs) {
      const [mine, theirs] = [await phones[one]!.texts(phones[other]!), await phones[other]!.texts(phones[one]!)];
      expect(mine).toEqual(theirs);
      const isOfPair = (text: string) => text.includes(names[one]!) && text.includes(names[other]!);
      expect(mine.filter(text => !isOfPair(text))).toEqual([]);
      chats.push(...mine);
    }
    expect(new Set(chats).size).toBe(chats.length);
    expect([...accepted].filter(text => !chats.includes(text))).toEqual([]);
  });
  expect(accepted.size).toBeGreaterThan(30);
  for (const phone of phones) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
});
