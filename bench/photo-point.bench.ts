import type { ToolEntry } from '@/model/activities/packet-text';
import { anna, boris, createPhotoChat, start, vera } from '@/model/activities/photo-point/chat.fixture';
import { buildPhotoPointIndex } from '@/model/activities/photo-point/threads';
import type { ChatMessage } from '@/model/messages/message-records';
import { compare } from './compare';

const LONG = 50_000;
const NOW = 1_760_000_000_000;

// 1 % of the messages belong to threads.
const chat = createPhotoChat();
while (chat.entries.length < LONG) {
  const root = chat.root(anna);
  for (const x of [0.1, 0.2, 0.3]) chat.ask(boris, root, { x, y: 0.5 });
  chat.decide(vera, 'agree', root, root, start);
  for (let plain = 0; plain < 495; plain++) chat.say(plain % 2 ? anna : boris);
}
// As they come out of storage.
const history: ChatMessage[] = JSON.parse(
  JSON.stringify(chat.entries.map(({ message }) => ({ ...message, time: NOW + message.time }))),
);
const entries = history.map((message, index): ToolEntry => ({ message, author: chat.entries[index]!.author }));

// At most 5 times a bare pass over the list.
await compare('all threads of a long chat', {
  wanted: 1 / 5,
  baseline: () => {
    let newest = 0;
    for (let place = 0; place < entries.length; place++) {
      const { message } = entries[place]!;
      if (message.time > newest) newest = message.time;
    }
    return newest;
  },
  candidate: () => buildPhotoPointIndex(entries),
});
