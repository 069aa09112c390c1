import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { REACTIONS } from '@/model/messages/reactions';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from './phones.fixture';

/** A chat as both of its people must see it: who wrote what, and how the two reacted. */
function seenFrom(phone: Phone, other: Phone, messages: readonly ChatMessage[]) {
  return messages.map(({ id, from, text, reactions, replyTo }) => {
    const [me, peer] = [reactions?.me?.emoji, reactions?.peer?.emoji];
    return {
      id,
      author: from === 'me' ? phone.name : other.name,
      text,
      replyTo: replyTo?.id,
      [phone.name]: me || undefined,
      [other.name]: peer || undefined,
    };
  });
}

/**
 * Two people write, answer, react and delete, while phones are killed in the middle of a write and the server goes and
 * comes. Whatever happened, in the end both see the same.
 */
async function playDay(seed: number, steps: number): Promise<void> {
  const { below, pick } = createSeededRandom(seed);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const phones = [await newPhone('Anna', server), await newPhone('Boris', server)];
  await connectPhones(phones[0]!, phones[1]!);
  const accepted = new Set<string>();

  const kill = async (place: number) => {
    const { name } = phones[place]!;
    const left = phones[place]!.kill();
    phones[place] = await startPhone(name, server, left);
  };
  for (let step = 0; step < steps; step++) {
    const place = below(2);
    const { conversation, messages } = await phones[place]!.dialog(phones[1 - place]!);
    const message = messages.length ? pick(messages) : undefined;
    const sent = messages.filter(({ from }) => from === 'me');
    const own = sent.length ? pick(sent) : undefined;
    const replyTo = message && {
      id: message.id,
      author: phones[message.from === 'me' ? place : 1 - place]!.key,
      text: 'x',
    };
    const dice = below(100);
    // What can't be done now is done later, or the user is told.
    const failed = () => {};
    if (dice < 60 || !message) {
      const text = `${phones[place]!.name} ${step}`;
      const options = dice < 10 && replyTo ? { replyTo } : {};
      conversation.sendText(text, () => accepted.add(text), options).catch(failed);
    } else if (dice < 75) conversation.react(message, pick(REACTIONS)!).catch(failed);
    else if (dice < 85 && own) {
      accepted.delete(own.text);
      conversation.deleteMessages([own], 'all').catch(failed);
    } else if (dice < 93) await kill(place);
    else {
      await server.close();
      await vi.waitFor(() => server.start());
    }
    await new Promise(resolve => setTimeout(resolve, below(40)));
  }

  const [anna, boris] = phones as [Phone, Phone];
  await vi.waitFor(async () => {
    const [ofAnna, ofBoris] = [await anna.dialog(boris), await boris.dialog(anna)];
    expect(seenFrom(anna, boris, ofAnna.messages)).toEqual(seenFrom(boris, anna, ofBoris.messages));
    const texts = ofAnna.messages.map(({ text }) => text);
    expect(new Set(texts).size).toBe(texts.length);
    expect([...accepted].filter(text => !texts.includes(text))).toEqual([]);
    expect(ofAnna.messages.filter(({ status }) => status === 'pending').map(historyKey)).toEqual([]);
  }, 60_000);
  anna.kill();
  boris.kill();
  await server.close();
  await rm(folder, { recursive: true });
}

// SEEDS=2,3,4 plays other days.
for (const seed of process.env.SEEDS?.split(',').map(Number) ?? [1]) {
  test(`after a stormy day (${seed}) both see the same chat`, () => playDay(seed, 60), 180_000);
}
