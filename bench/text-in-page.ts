/*
 * Times a text from `sendText` until the other side has it in its history, with both conversations
 * living in one page. Only the sender is connected to the server; the body of its request is
 * handed to the receiver's inbox directly. Meanwhile the wrappers from `watchSteps` note each
 * write and request. The same writes and requests are then repeated with one sealing and one
 * opening of the packet, and that is the baseline.
 */
import { idOf } from '@/basics/numbered-ids.fixture';
import { Conversation } from '@/chat/personal/conversation/conversation';
import type { ConversationHooks } from '@/chat/personal/conversation/hooks';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { open, seal } from '@/core/crypto/sealed-packets';
import type { ChatMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import { type KeyValueChange, keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';

const nothing = () => {};
const hooks = {
  mayAsk: async () => {},
  messages: nothing,
  status: nothing,
  error: nothing,
  canReceiveMessage: () => true,
  canReadIncomingText: () => false,
  processed: nothing,
  mediaV2: nothing,
} as unknown as ConversationHooks;

/** A chat of 1,000 messages. */
async function openChat(own: Identity, { publicKey }: Identity): Promise<Conversation> {
  const chat = new Conversation(own, publicKey, 'vps-relay', hooks);
  await chat.load();
  // Numbers start at 0, while ids and times start at 1: message 0 has time 1, message 999 has time
  // 999,001.
  const messages = Array.from({ length: 1000 }, (_, number): ChatMessage => {
    const id = idOf(number + 1);
    return { id, from: 'peer', text: `Сообщение ${number}`, status: 'delivered', time: 1000 * number + 1 };
  });
  await chat.serial(() => chat.commit(messages));
  return chat;
}

async function time(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** What the code under test writes and sends is noted, to do the same once more without it. */
function watchSteps() {
  const rows: (readonly KeyValueChange[])[] = [];
  const requests: { url: string; body: string }[] = [];
  // The originals are taken out before the wrappers replace them. `repeat` calls these, so what it
  // does is not noted as a new step.
  const { write, setItem, removeItem } = keyValueStore;
  const send = fetch;
  Object.assign(keyValueStore, {
    write: (...change: Parameters<typeof write>) => {
      rows.push(change[0]);
      return write(...change);
    },
    // Noted as a change of one row, so that `repeat` can put everything through `write`.
    setItem: (...row: Parameters<typeof setItem>) => {
      rows.push([row]);
      return setItem(...row);
    },
    // A removal is noted as a row whose value is null.
    removeItem: (key: string) => {
      rows.push([[key, null]]);
      return removeItem(key);
    },
  });
  globalThis.fetch = (url, init) => {
    requests.push({ url: String(url), body: String(init?.body) });
    return send(url, init);
  };
  // Rows come first, then requests, strictly one after another. Each answer is read to its end, so
  // its body counts too.
  const repeat = async (steps: { rows: typeof rows; requests: typeof requests }) => {
    for (const row of steps.rows) await write(row);
    for (const { url, body } of steps.requests) await (await send(url, { method: 'POST', body })).json();
  };
  // `splice(0)` empties the lists as it returns them: each `take` holds just what was noted since
  // the one before.
  return { take: () => ({ rows: rows.splice(0), requests: requests.splice(0) }), repeat };
}

/** Times of texts from the call to the history of the other side, each with that of its bare steps before it. */
export async function sendTexts(count: number): Promise<[baseline: number, candidate: number][]> {
  // The order matters: services, then the profile store, then a committed identity, which
  // `getIdentity` reads back below.
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  await nativeProfile.commit(makeIdentity(randomBytes), 'anna', location.origin, []);
  const [own, friend] = [await getIdentity(), makeIdentity(randomBytes)];
  const [mine, theirs] = [await openChat(own, friend), await openChat(friend, own)];
  await mine.connectServer(location.origin, '', true);
  theirs.server = { send: async () => ({ ok: true }), ack: async () => {}, close: nothing } as unknown as ServerClient;

  // Watching starts after both chats are filled and connected, so none of that lands in the first
  // round.
  const steps = watchSteps();
  const times: [number, number][] = [];
  for (let round = 0; round < count; round++) {
    const text = `Hello ${round}`;
    // Drops what was noted after the last round's measurement, such as late confirmations.
    let sent = steps.take();
    let received = sent;
    const candidate = await time(async () => {
      await mine.sendText(text);
      sent = steps.take();
      const { id, kind, nonce, ciphertext } = JSON.parse(sent.requests[0]!.body);
      await theirs.inbox.receive({ sender: own.publicKey, id, kind, nonce, ciphertext }, { fastAck: true });
      received = steps.take();
    });
    if (theirs.messages.at(-1)?.text !== text) throw new Error('The text has not arrived.');
    // What follows a text is no part of this race.
    while (theirs.inbox.unconfirmed.size) await new Promise(resolve => setTimeout(resolve));

    // Built outside the timed part: the baseline pays for sealing and opening, not for making the
    // packet.
    const packet = mine.packet('text', { text });
    const baseline = await time(async () => {
      open(seal(packet, own, randomBytes), friend, own.publicKey);
      await steps.repeat(sent);
      await steps.repeat(received);
    });
    times.push([baseline, candidate]);
  }
  return times;
}
