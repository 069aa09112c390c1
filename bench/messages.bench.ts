import { idOf } from '@/basics/numbered-ids.fixture';
import { mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { mergeHistories } from '@/model/messages/history-merge';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';
import { normalizeChatSearch } from '@/screens/chat/search/find-messages';
import { compare } from './compare';

const LONG = 50_000;
const NOW = 1_760_000_000_000;
const author = 'a'.repeat(64);
const EPOCH = idOf(1);

let count = 0;
function nextMessage(): ChatMessage {
  count++;
  return { id: idOf(count), from: 'peer', text: `Сообщение ${count}`, status: 'sent', time: NOW + count };
}
function nextGroupMessage(): GroupMessage {
  const { id, from, text, status, time } = nextMessage();
  return { id, author, senderEpoch: EPOCH, from, text, status, time };
}

function many<Message>(next: () => Message): Message[] {
  const list: Message[] = [];
  while (list.length < LONG) list.push(next());
  return list;
}

/** A new list is a copy at least, and how long the memory for it takes is the machine's affair. */
function copy(list: readonly { time: number }[]): number {
  let newest = 0;
  for (const message of list.slice()) if (message.time > newest) newest = message.time;
  return newest;
}

// At most twice a bare copy of the list, looked through once.
const history = mergeHistories([], many(nextMessage));
let growing = history;
await compare('one new message into a long history', {
  wanted: 1 / 2,
  baseline: () => copy(history),
  candidate: () => {
    growing = mergeHistories([growing], [nextMessage()]);
  },
});

// The chat hands its whole list back at every commit: that is a copy more.
let committed = growing;
await compare('a long history with one new message into itself', {
  wanted: 1 / 4,
  baseline: () => copy(history),
  candidate: () => {
    committed = mergeHistories([committed], committed.concat(nextMessage()));
  },
});

const groupHistory = mergeGroupMessages(many(nextGroupMessage), [nextGroupMessage()]);
let growingGroup = groupHistory;
await compare('one new message into a long group history', {
  wanted: 1 / 2,
  baseline: () => copy(groupHistory),
  candidate: () => {
    growingGroup = mergeGroupMessages(growingGroup, [nextGroupMessage()]);
  },
});

// Every text of a chat, when somebody types the first letter of a search: little more than its letters alone take.
const texts = many(nextMessage).map(({ id, text }) => `${text}: увидимся завтра у входа, и возьми старую лодку ${id}`);
await compare('a long chat is made ready for its search', {
  wanted: 1 / 3,
  baseline: () => texts.map(text => text.normalize('NFKC').toLowerCase().replaceAll('ё', 'е')),
  candidate: () => texts.map(normalizeChatSearch),
});
