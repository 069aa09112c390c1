import { sharedTime } from '@/basics/shared-time';
import { canWriteGroup } from '@/chat/groups/members/access';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { awaitLocalMessageSave } from '@/chat/local-save';
import { assertFewAttempts } from '@/chat/media/prepare/attempts';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import type { OpenChat } from '@/chat/open-chat';
import { timeAfter } from '@/chat/outgoing-intent';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { isPersonalStreamingVideo } from '@/chat/picked-media';
import { type NotePicked, type PickedForChat, pickedMediaSender, sendPicked, withAlbums } from '@/chat/send-picked';
import { type NoteStory, publishLeft, type StoryNote } from '@/chat/stories/story-job';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { contactBook } from '@/model/contacts/contact-book';
import { groupAudience, groupId } from '@/model/messages/groups/group-record';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { chatOfTarget } from '@/screens/actions/forward/forward-targets';
import {
  changeSendings,
  collectSendings,
  newId,
  type Sending,
  type SendingFile,
  type SendingItem,
  without,
} from './noted-sendings';
import { createQueueWatch, queuedFor, type Sent } from './queue-watch';

export type SendingDesk = {
  /** Looks for what other apps have shared, and goes on with what is on its way. */
  look(): Promise<void>;
  /** Goes on where a chat has become ready. */
  deliver(): void;
  send(sending: Sending, to: string): Promise<void>;
  /** For what is picked in a chat, which sends it by itself: only a later run has something to do for it. */
  note: NotePicked;
  /** The same for what becomes a status: it is noted as something for the own profile. */
  noteStory: NoteStory;
  discard(sending: Sending): Promise<void>;
  close(): void;
};

const RETRY_MS = 60_000;
/** More would take a browser too long, and too much room. */
const LARGEST_COPY = 100 * 2 ** 20;

/**
 * Brings what other apps share into the chats that the user chooses, and keeps what is picked here until it is stored.
 * Everything is noted before it is done, and each message has its id from the beginning: whenever the app is killed, the next
 * run goes on, and nothing comes twice. `ask` gets what waits for a choice.
 */
export function createSendingDesk(hub: Messenger, ask: (sending: Sending | undefined) => void): SendingDesk {
  const identity = hub.identity!;
  const begun = new Set<string>();
  /** What this run has begun to prepare anew. */
  const counted = new Set<string>();
  let sendings: readonly Sending[] = [];
  let isClosed = false;
  const retries = new Set<ReturnType<typeof setTimeout>>();

  const change = async (next: (sendings: readonly Sending[]) => readonly Sending[]) => {
    sendings = await changeSendings(identity, next);
    if (!isClosed) ask(sendings.find(needsChoice));
  };
  const forget = async (gone: readonly SendingItem[]) => {
    await change(without(gone));
    for (const { file } of gone) if (file) await discardPicked(file.uri);
  };

  const renew = (id: string, next: (item: SendingItem) => SendingItem) => {
    const inItems = (items: Sending['items']) => items.map(item => (item.id === id ? next(item) : item));
    return change(known => known.map(sending => ({ ...sending, items: inItems(sending.items) })));
  };
  /** Comes before what was left is prepared. After too many attempts it fails, once in each run: the user decides. */
  const countAttempt = async (id: string) => {
    if (counted.has(id)) return;
    counted.add(id);
    let attempts = 0;
    await renew(id, item => {
      attempts = (item.attempts ?? 0) + 1;
      return { ...item, attempts };
    });
    assertFewAttempts(attempts);
  };

  const queue = createQueueWatch({
    left: items => void forget(items),
    closed: sending => begun.delete(sending),
  });

  async function begin(sending: Sending, chat: OpenChat): Promise<void> {
    const left = sending.items.filter(item => !isThere(chat, item));
    if (left.length < sending.items.length) await forget(sending.items.filter(item => !left.includes(item)));
    for (const item of left) {
      if (item.text === undefined) continue;
      await sendText(chat, item, sending.audience);
      await forget([item]);
    }
    const waiting: Sent[] = [];
    for (const item of left) {
      if (!item.file) continue;
      const picked = pickedOf(item.file);
      // The earlier run may have begun to encode a film, and kept a copy of it.
      const isFilm = isPersonalStreamingVideo(picked, !!chat.streamsVideo);
      if (isFilm) await removeAttachment(identity, chat.peer!, 'me', item.id).catch(() => {});
      waiting.push({ item, picked });
    }
    // The app may have been drawn anew meanwhile: the next desk goes on then.
    if (!waiting.length || chat.closed || isClosed) return;
    const itemOf = ({ uri }: PickedFile) => waiting.find(({ picked }) => picked.uri === uri)!.item;
    await sendPicked(
      waiting.map(({ picked }) => picked),
      {
        ...pickedMediaSender(chat, sending.options),
        note: undefined,
        // It may begin anew, with another id.
        onGroupVideo: undefined,
        reserve(file) {
          const { id, time } = itemOf(file);
          return chat.reserveOutgoing('media', { id, time, epochs: sending.audience });
        },
        async begin(file) {
          if (!(await files.info(file.uri))) throw new Error('Файл больше не хранится. Выберите его ещё раз.');
          await countAttempt(itemOf(file).id);
        },
        keepsFiles: true,
      },
    );
    queue.follow(sending.id, chat, waiting);
  }

  /** Gives what is noted, by what was picked; nothing where that isn't possible. */
  async function noteFiles(sending: Omit<Sending, 'items'>, picked: readonly PickedForChat[]) {
    const sent: Sent[] = [];
    for (const { file, id, time } of picked) {
      // What was sent meanwhile is gone, and needs no copy.
      const uri = await keptCopy(file);
      const { cleanCopy, ...rest } = file;
      if (uri) sent.push({ item: { id, time, file: { ...rest, uri } }, picked: file });
    }
    if (!sent.length) return;
    begun.add(sending.id);
    const noted = { ...sending, items: sent.map(({ item }) => item) };
    try {
      if (isClosed) throw new Error('Closed');
      await change(known => [...known, noted]);
    } catch {
      // Nobody would know of the copies.
      for (const { item, picked } of sent) if (item.file!.uri !== picked.uri) await discardPicked(item.file!.uri);
      return;
    }
    return sent;
  }

  async function noteSent(...[chat, picked, options]: Parameters<NotePicked>): ReturnType<NotePicked> {
    const id = newId();
    const audience = epochsOf(chat);
    const to = chat.peer ?? chat.summary!.id;
    const sent = await noteFiles({ id, to, since: sharedTime(), isPicked: true, options, audience }, picked);
    if (!sent) return;
    const addresses = new Map(sent.map(({ item, picked }) => [picked, item.file!.uri]));
    return { addresses, follow: () => queue.follow(id, chat, sent) };
  }

  const storyNote = (sending: string, item: string, uri: string): StoryNote => ({
    uri,
    async rename(id) {
      await countAttempt(item);
      await renew(item, earlier => ({ ...earlier, id }));
    },
    async forget() {
      await change(known => known.filter(({ id }) => id !== sending));
      await discardPicked(uri);
    },
  });

  const desk: SendingDesk = {
    async look() {
      const found = await collectSendings(identity);
      if (isClosed) return;
      sendings = found;
      desk.deliver();
    },
    deliver() {
      if (isClosed || hub.closed) return;
      ask(sendings.find(needsChoice));
      for (const sending of sendings) {
        if (sending.to === identity.publicKey) {
          const [item] = sending.items;
          if (begun.has(sending.id) || !item?.file) continue;
          begun.add(sending.id);
          publishLeft(hub, pickedOf(item.file), item.id, sending.since!, storyNote(sending.id, item.id, item.file.uri));
          continue;
        }
        if (sending.isPicked && isGone(sending.to)) void forget(sending.items).catch(() => {});
        const chat = sending.to && chatOfTarget(targetOf(sending.to), hub);
        if (!chat || begun.has(sending.id) || !isReady(chat)) continue;
        begun.add(sending.id);
        const sent = queuedFor(chat, sending.id);
        if (sent) {
          queue.follow(sending.id, chat, sent);
          continue;
        }
        begin(sending, chat).catch(() => {
          const timer = setTimeout(() => {
            retries.delete(timer);
            begun.delete(sending.id);
            desk.deliver();
          }, RETRY_MS);
          retries.add(timer);
        });
      }
    },
    async send({ id }, to) {
      begun.delete(id);
      const chat = chatOfTarget(targetOf(to), hub);
      const audience = chat && epochsOf(chat);
      const since = timeAfter(0, chat?.messages.at(-1)?.time);
      const choose = (sending: Sending) => {
        // They keep their places, whatever is written before they are there.
        const items = inAlbums(sending.items).map((item, index) => ({ ...item, time: since + index }));
        return { ...sending, to, since, audience, items };
      };
      await change(known => known.map(sending => (sending.id === id ? choose(sending) : sending)));
      desk.deliver();
    },
    note: noteSent,
    async noteStory(file, { id, createdAt }) {
      const sending = newId();
      const to = identity.publicKey;
      const sent = await noteFiles({ id: sending, to, since: createdAt, isPicked: true }, [{ file, id }]);
      return sent && storyNote(sending, id, sent[0]!.item.file!.uri);
    },
    async discard({ items }) {
      await forget(items);
    },
    close() {
      isClosed = true;
      queue.close();
      for (const timer of retries) clearTimeout(timer);
    },
  };
  return desk;
}

/**
 * Where the next run finds a file that was picked; nothing when it can't be kept. A covered photo has a folder that goes with
 * this run.
 */
async function keptCopy({ uri, name, cleanCopy }: PickedFile): Promise<string | undefined> {
  const copy = newCacheFile(name, 'share');
  try {
    if (!cleanCopy) return await files.keep(uri, copy, LARGEST_COPY);
    await files.copy(uri, copy);
    return copy;
  } catch {
    // Half of it would stay on a disk that has filled up.
    await discardPicked(copy);
    return undefined;
  }
}

/** The stays of those who get what is sent to a group now. */
function epochsOf({ summary }: OpenChat): string[] | undefined {
  return summary && groupAudience(summary).map(({ epoch }) => epoch);
}

/** A group clears away first what an earlier run has left of its videos. */
function isReady(chat: OpenChat & { readonly begunFiles?: { readonly areCleared: boolean } }): boolean {
  return chat.begunFiles?.areCleared !== false;
}

const targetOf = (to: string) => ({ kind: groupId(to) ? 'group' : 'peer', id: to }) as const;

/** Resolves when the text is in the chat: from there on it leaves by itself. */
async function sendText(
  chat: OpenChat,
  { id, time, text }: Extract<SendingItem, { text: string }>,
  audience: Sending['audience'],
): Promise<void> {
  const place = chat.reserveOutgoing('text', { id, time, epochs: audience });
  try {
    await awaitLocalMessageSave(saved => chat.sendText(text, saved, undefined, undefined, place));
  } catch (failure) {
    place.cancel();
    throw failure;
  }
}

/** Also when it was deleted since. */
const isThere = (chat: OpenChat, { id }: SendingItem) =>
  chat.messages.some(message => message.from === 'me' && message.id === id);

/** Also when the contact was removed, or the group left, before everything had gone. */
const needsChoice = ({ to, isPicked }: Sending) => !isPicked && isGone(to);

function isGone(to: string | undefined): boolean {
  if (!to) return true;
  if (!groupId(to)) return !!contactBook.snapshot().value?.every(({ publicKey }) => publicKey !== to);
  const { groups, historyBootstrapped } = retainedGroupRuntime() ?? {};
  return !!historyBootstrapped && !canWriteGroup(groups?.find(({ id }) => id === to));
}

/** Noted before the first photo leaves: the next run would know only those that are left. */
function inAlbums(items: readonly SendingItem[]): readonly SendingItem[] {
  const shared = items.flatMap(({ id, file }) => (file ? [{ id, file: { ...pickedOf(file), album: undefined } }] : []));
  const ids = shared.map(({ id }) => id);
  const placed = withAlbums(
    shared.map(({ file }) => file),
    ids,
  );
  return items.map(item => (item.file ? { id: item.id, file: placed[ids.indexOf(item.id)]! } : item));
}

function pickedOf(file: SendingFile): PickedFile {
  return { ...file, id: file.uri, ...classifyPicked(file.name, file.mime) };
}
