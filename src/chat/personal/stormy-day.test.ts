import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { REACTIONS } from '@/model/messages/reactions';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import type { Conversation } from './conversation/conversation';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from './phones.fixture';

afterEach(() => vi.unstubAllGlobals());

// What can't be done now is done later, or the user is told.
const failed = () => {};
const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));

/** A message as both of its people must see it: who wrote what, how the two reacted, and where somebody is. */
function seenFrom(phone: Phone, other: Phone, { id, from, text, voice, reactions, replyTo, location }: ChatMessage) {
  const [me, peer] = [reactions?.me?.emoji, reactions?.peer?.emoji];
  return {
    id,
    author: from === 'me' ? phone.name : other.name,
    text,
    recording: voice?.duration,
    replyTo: replyTo?.id,
    [phone.name]: me || undefined,
    [other.name]: peer || undefined,
    // What moved right before the end is the sender's affair.
    place: location?.stoppedAt ?? location?.latitude,
  };
}

/**
 * Two people write, speak, answer, react, delete, clear, share where they are, block each other and part, while phones are
 * killed at any write, replies get lost, and the server goes and comes. Whatever happened, in the end both see the same, but
 * for what one of them has removed for themselves.
 */
async function playDay(seed: number, steps: number): Promise<void> {
  const { below, pick } = createSeededRandom(seed);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const phones = [await newPhone('Anna', server), await newPhone('Boris', server)];
  /** Texts that must arrive, and messages that a person may lack: deleted by themselves, or written to them while blocked. */
  const accepted = new Set<string>();
  const lacking = [new Set<string>(), new Set<string>()];
  let isLossy = false;
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const reply = await send(...request);
    if (isLossy && Math.random() < 0.05) throw new TypeError('The reply got lost.');
    return reply;
  });
  const connect = async () => {
    isLossy = false;
    await connectPhones(phones[0]!, phones[1]!);
    isLossy = true;
  };
  await connect();

  const restart = async (place: number, writes?: number) => {
    const phone = phones[place]!;
    const left = writes === undefined ? phone.kill() : await phone.killAfter(writes);
    phones[place] = await startPhone(phone.name, server, left);
  };
  const chatOf = async (place: number) => (await phones[place]!.dialog(phones[1 - place]!)).conversation;
  const note = (place: number, removed: readonly ChatMessage[]) => {
    for (const { id, text } of removed) {
      lacking[place]!.add(id);
      accepted.delete(text);
    }
  };

  const write = (place: number, conversation: Conversation, step: number, options = {}) => {
    const text = `${phones[place]!.name} ${step}`;
    return conversation.sendText(text, () => accepted.add(text), options);
  };
  const point = () => ({ latitude: below(90), longitude: 37, accuracy: 10, updatedAt: Date.now() });
  /** One removes all that stands there, for themselves. */
  const clear = async (place: number) => {
    const conversation = await chatOf(place);
    const shown = conversation.messages.filter(({ deleted }) => !deleted);
    note(place, shown);
    // What came until its turn is cleared, too.
    await phones[place]!.clearChat(conversation).finally(() => note(place, conversation.messages));
    const left = new Set(conversation.messages.map(({ id, deleted }) => !deleted && id));
    expect(shown.filter(({ id }) => left.has(id))).toEqual([]);
  };
  const act = async (place: number, step: number): Promise<unknown> => {
    const conversation = await chatOf(place);
    const messages = conversation.messages.filter(({ deleted }) => !deleted);
    const message = messages.length ? pick(messages) : undefined;
    const sent = messages.filter(({ from }) => from === 'me');
    const own = sent.length ? pick(sent) : undefined;
    const shared = sent.find(({ location }) => location && location.stoppedAt === undefined);
    const dice = below(100);
    if (!message || !own || dice < 40) return write(place, conversation, step);
    if (dice < 48) {
      const author = phones[message.from === 'me' ? place : 1 - place]!.key;
      return write(place, conversation, step, { replyTo: { id: message.id, author, text: 'x' } });
    }
    if (dice < 54) {
      return conversation.sendVoice({ mime: 'audio/ogg', duration: 1000 + step, bytes: 3, base64: 'AAAA' });
    }
    if (dice < 70) return conversation.react(message, pick(REACTIONS)!);
    if (dice < 78) {
      accepted.delete(own.text);
      return conversation.deleteMessages([own], 'all');
    }
    if (dice < 82) {
      note(place, [message]);
      return conversation.deleteMessages([message]);
    }
    if (dice < 84) return clear(place);
    if (!shared)
      return conversation.locations.startLocation(point(), 3_600_000, `${phones[place]!.name} is here ${step}`);
    if (dice < 95) return conversation.locations.updateLocation(shared.id, point());
    // Who hasn't heard of it by then never does.
    if (shared.status === 'pending') lacking[1 - place]!.add(shared.id);
    return conversation.locations.stopLocation(shared.id);
  };

  const areSame = () =>
    vi.waitFor(async () => {
      const dialogs = [await phones[0]!.dialog(phones[1]!), await phones[1]!.dialog(phones[0]!)];
      const shown = dialogs.map(({ messages }, place) =>
        messages.map(message => {
          const seen = seenFrom(phones[place]!, phones[1 - place]!, message);
          // Of a place that ended before it could leave, the words alone have come.
          return lacking.some(ids => ids.has(message.id)) ? { ...seen, place: undefined } : seen;
        }),
      );
      const ids = shown.map(list => new Set(list.map(({ id }) => id)));
      const common = shown.map((list, place) => list.filter(({ id }) => ids[1 - place]!.has(id)));
      const alone = shown.map((list, place) =>
        list.filter(({ id }) => !ids[1 - place]!.has(id) && !lacking[1 - place]!.has(id)),
      );
      expect(common[0]).toEqual(common[1]);
      expect(alone).toEqual([[], []]);
      expect(shown.map(list => list.length)).toEqual(ids.map(({ size }) => size));
      const texts = new Set(shown.flat().map(({ text }) => text));
      expect([...accepted].filter(text => !texts.has(text))).toEqual([]);
      for (const { conversation, messages } of dialogs) {
        const { outbox, reactions, locations } = conversation.pendingWork();
        expect([outbox, reactions, locations]).toEqual([[], [], []]);
        const unheard = messages.filter(
          ({ id, from, status }) => from === 'me' && status !== 'delivered' && ids.every(each => each.has(id)),
        );
        expect(unheard).toEqual([]);
      }
    });

  /** Whoever writes to somebody who has blocked them is told nothing of it. */
  const block = async (place: number, step: number) => {
    await areSame();
    await vi.waitFor(() => phones[place]!.setBlocked(phones[1 - place]!, true));
    const conversation = await chatOf(1 - place);
    await write(1 - place, conversation, step).catch(failed);
    note(place, conversation.messages);
    await restart(below(2));
    await vi.waitFor(() => phones[place]!.setBlocked(phones[1 - place]!, false));
  };
  /** One deletes the other, who is still writing. Later they meet again, and nothing of the time before comes back. */
  const part = async (place: number, step: number) => {
    const { contact } = await phones[place]!.dialog(phones[1 - place]!);
    act(1 - place, step).catch(failed);
    phones[place]!.hub.removal.deleteContact(contact).catch(failed);
    await restart(below(2), below(20));
    const { hub } = phones[place]!;
    await vi.waitFor(async () => {
      if (hub.dialogs.has(contact.publicKey)) await hub.removal.deleteContact(contact);
      expect(phones.map(phone => phone!.hub.dialogs.size)).toEqual([0, 0]);
    });
    await connect();
    accepted.clear();
  };

  for (let step = 0; step < steps; step++) {
    const place = below(2);
    const dice = below(100);
    if (step === Math.floor(steps / 4)) await part(place, step);
    else if (step === Math.floor(steps / 2)) await block(place, step);
    else if (step === Math.floor((3 * steps) / 4)) await vi.waitFor(() => clear(place));
    else if (dice < 87) act(place, step).catch(failed);
    else if (dice < 95) {
      act(place, step).catch(failed);
      await restart(place, dice < 89 ? undefined : below(12));
    } else {
      await server.close();
      await vi.waitFor(() => server.start());
    }
    await pause(below(40));
  }
  isLossy = false;
  await areSame();
  for (const phone of phones) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
}

// SEEDS=2,3,4 plays other days.
for (const seed of process.env.SEEDS?.split(',').map(Number) ?? [1]) {
  test(`after a stormy day (${seed}) both see the same chat`, () => playDay(seed, 80));
}
