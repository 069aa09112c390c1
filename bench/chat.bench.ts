import { Conversation } from '@/chat/personal/conversation/conversation';
import type { ConversationHooks } from '@/chat/personal/conversation/hooks';
import { makeIdentity } from '@/core/crypto/identity';
import { resetDevice, somebody } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { ChatMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { compare } from './compare';

// A whole text, from the call to the moment at which the server has it. The server answers at once.

const id = (number: number) => number.toString(16).padStart(32, '0');
const nothing = () => {};
const hooks = {
  messages: nothing,
  status: nothing,
  error: nothing,
  call: nothing,
  offer: nothing,
} as unknown as ConversationHooks;

resetDevice();
await nativeProfile.initialize();
const { identity: own, login, url } = somebody('anna');
await nativeProfile.commit(own, login, url, []);
const identity = await getIdentity();

async function openChat(length: number): Promise<Conversation> {
  const chat = new Conversation(identity, makeIdentity(randomBytes).publicKey, 'vps-relay', hooks);
  await chat.initialize();
  const messages = Array.from({ length }, (_, number): ChatMessage => {
    return { id: id(number), from: 'peer', text: `Сообщение ${number}`, status: 'delivered', time: 1000 * number + 1 };
  });
  await chat.serialize(() => chat.commit(messages));
  chat.server = { send: async () => ({ ok: true }), close: nothing } as unknown as ServerClient;
  return chat;
}

const [short, long] = [await openChat(100), await openChat(10_000)];
await compare('one text after 10,000, against one after 100', {
  wanted: 1 / 1.5,
  baseline: () => short.sendText('Hello'),
  candidate: () => long.sendText('Hello'),
});
for (const chat of [short, long]) chat.close();
