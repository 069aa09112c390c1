import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from '../personal/phones.fixture';
import { newFile } from './file.fixture';

/**
 * Two people send each other photos while phones are killed and the server goes and comes, at any moment. In the end each has
 * every photo once, whole, and knows that the other one has theirs.
 */
async function playDay(seed: number): Promise<void> {
  const { below } = createSeededRandom(seed);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const phones: [Phone, Phone] = [await newPhone('Anna', server), await newPhone('Boris', server)];
  await connectPhones(...phones);
  const saved = new Set<string>();

  for (let step = 0; step < 8; step++) {
    const place = below(2) as 0 | 1;
    const { conversation } = await phones[place].dialog(phones[1 - place]!);
    // Without a preview the other one hears of a file only when it is there.
    const more = step % 3 ? {} : { delivery: undefined };
    const { meta, bytes } = await newFile(`${step}.jpg`, below(6 * FILE_PART_BYTES), more);
    // What can't be done now is done later.
    conversation.sendAttachment(meta, bytes, {}, () => saved.add(meta.digest)).catch(() => {});
    await new Promise(resolve => setTimeout(resolve, below(250)));
    const dice = below(4);
    if (dice < 2) {
      const killed = dice as 0 | 1;
      const { name } = phones[killed];
      phones[killed] = await startPhone(name, server, phones[killed].kill());
    } else if (dice === 2) {
      await server.close();
      await vi.waitFor(() => server.start());
    }
  }

  const dialogs = [await phones[0].dialog(phones[1]), await phones[1].dialog(phones[0])];
  await vi.waitFor(async () => {
    const [ofAnna, ofBoris] = dialogs.map(({ messages }) => messages.map(({ id }) => id));
    expect(ofAnna).toEqual(ofBoris);
    expect(new Set(ofAnna).size).toBe(ofAnna!.length);
    const states = dialogs.flatMap(({ messages }) => messages.map(each => [each.status, each.mediaDownload]));
    expect(states.filter(([status, download]) => status !== 'delivered' || download)).toEqual([]);
  });
  const found = new Set<string>();
  for (const { messages, conversation } of dialogs) {
    for (const message of messages) {
      const { meta, bytes } = await conversation.attachmentData(message);
      expect(await digestFile(bytes)).toBe(meta.digest);
      found.add(meta.digest);
    }
  }
  expect([...saved].filter(digest => !found.has(digest))).toEqual([]);
  for (const phone of phones) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
}

// SEEDS=2,3,4 plays other days.
for (const seed of process.env.SEEDS?.split(',').map(Number) ?? [1]) {
  test(`after a stormy day (${seed}) both have all photos`, () => playDay(seed));
}
