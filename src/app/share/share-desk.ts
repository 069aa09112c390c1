import { mediaV2Runtime } from '@/chat/media/runtime/native-runtime';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { pendingAttachmentJobs, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { contactBook } from '@/model/contacts/contact-book';
import { findMessage } from '@/model/messages/history-merge';
import { sendPicked } from '@/screens/actions/attach/send-picked';
import { classifyPicked, discardPicked, type PickedFile } from '@/screens/media/prepare/picked-file';
import { changeShares, collectShares, type Share, type SharedFile, type SharedItem } from './share-inbox';

export type ShareDesk = {
  /** Looks for what other apps have shared, and goes on with what is on its way. */
  look(): Promise<void>;
  /** Goes on where a chat has become ready. */
  deliver(): void;
  send(share: Share, to: string): Promise<void>;
  discard(share: Share): Promise<void>;
  close(): void;
};

const RETRY_MS = 60_000;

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
  const forget = (gone: readonly SharedItem[]) => {
    const ids = new Set(gone.map(({ id }) => id));
    return change(known => known.map(share => ({ ...share, items: share.items.filter(({ id }) => !ids.has(id)) })));
  };

  async function begin(share: Share, conversation: Conversation): Promise<void> {
    const left = share.items.filter(item => !isThere(conversation, item, share.since!));
    if (left.length < share.items.length) await forget(share.items.filter(item => !left.includes(item)));
    for (const item of left) {
      if (item.text === undefined) continue;
      await sendText(conversation, item.id, item.text);
      await forget([item]);
    }
    const files = left.flatMap(({ id, file }) => (file ? [{ id, file, picked: pickedOf(file) }] : []));
    if (!files.length || conversation.closed) return;
    const itemOf = (uri: string) => files.find(({ file }) => file.uri === uri)!;
    sendPicked(
      files.map(({ picked }) => picked),
      {
        scope: conversation,
        reserve: ({ uri }) => conversation.reserveOutgoingLane('media', { id: itemOf(uri).id, time: Date.now() }),
        onSend: (meta, bytes, saved, place) => conversation.sendAttachment(meta, bytes, {}, saved, place),
        ...(mediaV2Runtime() && {
          onSendVideo: (source: PickedFile, hd: boolean, saved: () => void) =>
            conversation.sendStreamingVideo({ source, hd, saved }),
        }),
      },
    );
    // A job leaves the queue when its message is stored, or when the user gives it up.
    const waiting = new Set(files);
    const check = () => {
      if (conversation.closed || isClosed) return stop();
      const jobs = new Set(pendingAttachmentJobs(conversation).map(({ url }) => url));
      const done = [...waiting].filter(({ file }) => !jobs.has(file.uri));
      for (const each of done) waiting.delete(each);
      if (done.length) void forget(done);
      if (!waiting.size) stop();
    };
    const unwatch = watchAttachmentJobs(check);
    const stop = () => {
      unwatch();
      stops.delete(stop);
    };
    stops.add(stop);
    check();
  }

  const desk: ShareDesk = {
    async look() {
      const found = await collectShares(identity);
      if (isClosed) return;
      shares = found;
      ask(shares.find(needsChoice));
      desk.deliver();
    },
    deliver() {
      for (const share of shares) {
        const dialog = share.to && hub.dialogs.get(share.to);
        if (isClosed || !dialog || !dialog.initialized || begun.has(share.id)) continue;
        begun.add(share.id);
        begin(share, dialog.conversation).catch(() => {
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
      await change(known => known.map(share => (share.id === id ? { ...share, to, since: Date.now() } : share)));
      desk.deliver();
    },
    async discard(share) {
      await change(known => known.filter(({ id }) => id !== share.id));
      for (const { file } of share.items) if (file) await discardPicked(file.uri);
    },
    close() {
      isClosed = true;
      for (const stop of stops) stop();
    },
  };
  return desk;
}

async function sendText(conversation: Conversation, id: string, text: string): Promise<void> {
  const intent = conversation.reserveOutgoingLane('text', { id, time: Date.now() });
  await conversation.persistText({ id, from: 'me', text, time: intent.time, status: 'pending' }, intent, false);
  // It is in the chat: from here on it leaves by itself.
  conversation.retry(id).catch(() => {});
}

/** A streamed video takes an id of its own when it begins: it is known by its source. */
function isThere({ messages }: Conversation, { id, file }: SharedItem, since: number): boolean {
  if (findMessage(messages, { id, from: 'me' })) return true;
  return (
    !!file &&
    messages.some(({ from, time, mediaV2 }) => from === 'me' && time >= since && mediaV2?.sourceBytes === file.size)
  );
}

/** Also when the contact was removed before everything had left. */
function needsChoice({ to }: Share): boolean {
  return !to || !!contactBook.snapshot().value?.every(({ publicKey }) => publicKey !== to);
}

function pickedOf({ uri, name, mime, size }: SharedFile): PickedFile {
  return { id: uri, uri, name, size, ...classifyPicked(name, mime) };
}
