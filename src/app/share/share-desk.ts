import { sharedTime } from '@/basics/shared-time';
import { canWriteGroup } from '@/chat/groups/members/access';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { awaitLocalMessageSave } from '@/chat/local-save';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import type { OpenChat } from '@/chat/open-chat';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { type NotePicked, type PickedForChat, pickedMediaSender, sendPicked, withAlbums } from '@/chat/send-picked';
import { type NoteStory, publishLeft, type StoryNote } from '@/chat/stories/story-job';
import { pendingAttachmentJobs, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { contactBook } from '@/model/contacts/contact-book';
import { groupAudience, groupId } from '@/model/messages/groups/group-record';
import type { AnyMessage } from '@/model/messages/message-records';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { chatOfTarget } from '@/screens/actions/forward/forward-targets';
import {
  changeShares,
  collectShares,
  newId,
  type Share,
  type SharedFile,
  type SharedItem,
  without,
} from './share-inbox';

export type ShareDesk = {
  /** Looks for what other apps have shared, and goes on with what is on its way. */
  look(): Promise<void>;
  /** Goes on where a chat has become ready. */
  deliver(): void;
  send(share: Share, to: string): Promise<void>;
  /** For what is picked in a chat, which sends it by itself: only a later run has something to do for it. */
  note: NotePicked;
  /** The same for what becomes a status: it is noted as something for the own profile. */
  noteStory: NoteStory;
  discard(share: Share): Promise<void>;
  close(): void;
};

const RETRY_MS = 60_000;
/** More would take a browser too long, and too much room. */
const LARGEST_COPY = 100 * 2 ** 20;

type Sent = { readonly item: SharedItem; readonly picked: PickedFile };
/** What the queue has got for a chat, by share. On a phone the app may be drawn anew while that goes on: it must not get it twice. */
const queued = new WeakMap<OpenChat, Map<string, readonly Sent[]>>();

/**
 * Brings what other apps share into the chats that the user chooses. Everything is noted before it is done, and each message
 * has its id from the beginning: whenever the app is killed, the next run goes on, and nothing comes twice. `ask` gets what
 * waits for a choice.
 */
export function createShareDesk(hub: Messenger, ask: (share: Share | undefined) => void): ShareDesk {
  const identity = hub.identity!;
  const begun = new Set<string>();
  let shares: readonly Share[] = [];
  let isClosed = false;
  const stops = new Set<() => void>();

  const change = async (next: (shares: readonly Share[]) => readonly Share[]) => {
    shares = await changeShares(identity, next);
    if (!isClosed) ask(shares.find(needsChoice));
  };
  const forget = async (gone: readonly SharedItem[]) => {
    await change(without(gone));
    for (const { file } of gone) if (file) await discardPicked(file.uri);
  };

  async function begin(share: Share, chat: OpenChat): Promise<void> {
    const left = share.items.filter(item => !isThere(chat, item, share.since!));
    if (left.length < share.items.length) await forget(share.items.filter(item => !left.includes(item)));
    if (share.audience && epochsOf(chat)?.some(epoch => !share.audience!.includes(epoch))) {
      // It wasn't meant for those who have come since: the user chooses anew.
      return change(known => known.map(each => (each.id === share.id ? { id: each.id, items: each.items } : each)));
    }
    for (const item of left) {
      if (item.text === undefined) continue;
      await sendText(chat, item.id, item.text);
      await forget([item]);
    }
    const waiting = left.flatMap(item => (item.file ? [{ item, picked: pickedOf(item.file) }] : []));
    if (!waiting.length || chat.closed) return;
    const idOf = ({ uri }: PickedFile) => waiting.find(({ picked }) => picked.uri === uri)!.item.id;
    await sendPicked(
      waiting.map(({ picked }) => picked),
      {
        ...pickedMediaSender(chat, share.options),
        note: undefined,
        // It may begin anew, with another id.
        onGroupVideo: undefined,
        reserve: file => chat.reserveOutgoing('media', idOf(file)),
        keepsFiles: true,
      },
    );
    follow(share.id, chat, waiting);
  }

  /** Forgets what has left the queue: its message is stored, or the user has given it up. */
  function follow(id: string, chat: OpenChat, sent: readonly Sent[]): void {
    const waiting = new Set(sent);
    const known = queued.get(chat) ?? new Map<string, readonly Sent[]>();
    queued.set(chat, known.set(id, sent));
    const check = () => {
      if (isClosed) return stop();
      if (chat.closed || chat.readOnly) {
        // The profile was closed, or the group left: what is left may go elsewhere.
        begun.delete(id);
        known.delete(id);
        return stop();
      }
      const jobs = new Set(pendingAttachmentJobs(chat).map(({ url }) => url));
      const done = [...waiting].filter(({ picked }) => !jobs.has(picked.uri));
      for (const each of done) waiting.delete(each);
      if (done.length) void forget(done.map(({ item }) => item));
      if (waiting.size) return;
      known.delete(id);
      stop();
    };
    const unwatch = watchAttachmentJobs(check);
    const stop = () => {
      unwatch();
      stops.delete(stop);
    };
    stops.add(stop);
    check();
  }

  /** Gives what is noted, by what was picked; nothing where that isn't possible. */
  async function noteFiles(share: Omit<Share, 'items'>, picked: readonly PickedForChat[]) {
    const sent: Sent[] = [];
    for (const { file, id = newId() } of picked) {
      // What was sent meanwhile is gone, and needs no copy.
      const uri = await keptCopy(file);
      const { cleanCopy, ...rest } = file;
      if (uri) sent.push({ item: { id, file: { ...rest, uri } }, picked: file });
    }
    if (!sent.length) return;
    begun.add(share.id);
    const noted = { ...share, items: sent.map(({ item }) => item) };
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
    return { addresses, follow: () => follow(id, chat, sent) };
  }

  const storyNote = (share: string, uri: string): StoryNote => ({
    uri,
    async rename(id) {
      const renamed = (each: Share) => ({ ...each, items: each.items.map(item => ({ ...item, id })) });
      await change(known => known.map(each => (each.id === share ? renamed(each) : each)));
    },
    async forget() {
      await change(known => known.filter(({ id }) => id !== share));
      await discardPicked(uri);
    },
  });

  const desk: ShareDesk = {
    async look() {
      const found = await collectShares(identity);
      if (isClosed) return;
      shares = found;
      desk.deliver();
    },
    deliver() {
      if (isClosed || hub.closed) return;
      ask(shares.find(needsChoice));
      for (const share of shares) {
        if (share.to === identity.publicKey) {
          const [item] = share.items;
          if (begun.has(share.id) || !item?.file) continue;
          begun.add(share.id);
          publishLeft(hub, pickedOf(item.file), item.id, share.since!, storyNote(share.id, item.file.uri));
          continue;
        }
        if (share.isPicked && isGone(share.to)) void forget(share.items).catch(() => {});
        const chat = share.to && chatOfTarget(targetOf(share.to), hub);
        if (!chat || begun.has(share.id) || !isReady(chat)) continue;
        begun.add(share.id);
        const sent = queued.get(chat)?.get(share.id);
        if (sent) {
          follow(share.id, chat, sent);
          continue;
        }
        begin(share, chat).catch(() => {
          const timer = setTimeout(() => {
            stops.delete(stop);
            begun.delete(share.id);
            desk.deliver();
          }, RETRY_MS);
          const stop = () => clearTimeout(timer);
          stops.add(stop);
        });
      }
    },
    async send({ id }, to) {
      begun.delete(id);
      const choose = (share: Share) => ({ ...share, to, since: sharedTime(), items: inAlbums(share.items) });
      await change(known => known.map(share => (share.id === id ? choose(share) : share)));
      desk.deliver();
    },
    note: noteSent,
    async noteStory(file, { id, createdAt }) {
      const share = newId();
      const to = identity.publicKey;
      const sent = await noteFiles({ id: share, to, since: createdAt, isPicked: true }, [{ file, id }]);
      return sent && storyNote(share, sent[0]!.item.file!.uri);
    },
    async discard({ items }) {
      await forget(items);
    },
    close() {
      isClosed = true;
      for (const stop of stops) stop();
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
function isReady(chat: OpenChat & { readonly videoStagesChecked?: boolean }): boolean {
  return chat.videoStagesChecked !== false;
}

const targetOf = (to: string) => ({ kind: groupId(to) ? 'group' : 'peer', id: to }) as const;

/** Resolves when the text is in the chat: from there on it leaves by itself. */
async function sendText(chat: OpenChat, id: string, text: string): Promise<void> {
  const place = chat.reserveOutgoing('text', id);
  try {
    await awaitLocalMessageSave(saved => chat.sendText(text, saved, undefined, undefined, place));
  } catch (failure) {
    place.cancel();
    throw failure;
  }
}

/** A streamed video takes an id of its own when it begins: it is known by its source. */
function isThere(chat: OpenChat, { id, file }: SharedItem, since: number): boolean {
  const isStreamed = (message: AnyMessage) =>
    !!file && message.time >= since && 'mediaV2' in message && message.mediaV2?.sourceBytes === file.size;
  return chat.messages.some(message => message.from === 'me' && (message.id === id || isStreamed(message)));
}

/** Also when the contact was removed, or the group left, before everything had gone. */
const needsChoice = ({ to, isPicked }: Share) => !isPicked && isGone(to);

function isGone(to: string | undefined): boolean {
  if (!to) return true;
  if (!groupId(to)) return !!contactBook.snapshot().value?.every(({ publicKey }) => publicKey !== to);
  const { groups, historyBootstrapped } = retainedGroupRuntime() ?? {};
  return !!historyBootstrapped && !canWriteGroup(groups?.find(({ id }) => id === to));
}

/** Noted before the first photo leaves: the next run would know only those that are left. */
function inAlbums(items: readonly SharedItem[]): readonly SharedItem[] {
  const shared = items.flatMap(({ id, file }) => (file ? [{ id, file: { ...pickedOf(file), album: undefined } }] : []));
  const ids = shared.map(({ id }) => id);
  const placed = withAlbums(
    shared.map(({ file }) => file),
    ids,
  );
  return items.map(item => (item.file ? { id: item.id, file: placed[ids.indexOf(item.id)]! } : item));
}

function pickedOf(file: SharedFile): PickedFile {
  return { ...file, id: file.uri, ...classifyPicked(file.name, file.mime) };
}
