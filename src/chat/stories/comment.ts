import { sharedTime } from '@/basics/shared-time';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ReplyReference } from '@/model/messages/message-records';
import type { Messenger } from '../personal/messenger/messenger';
import type { ServerStoryEntry } from './feed';

// untranslated: the quote in the message, which every phone shows in its own language
const QUOTE = 'Мои истории';

/**
 * Answers a status in the chat with its author, which quotes it. Resolves when the message is stored: from then on the chat
 * tells what becomes of it. `preview` draws a small picture for a status that came without one.
 */
export async function sendStoryComment(
  hub: Messenger,
  entry: ServerStoryEntry,
  text: string,
  preview: () => Promise<string | undefined>,
): Promise<void> {
  const { peer, story } = entry;
  const { publicKey } = hub;
  const assertShown = () => {
    const isTheirs = publicKey !== undefined && peer !== publicKey && publicKey === hub.publicKey;
    if (isTheirs && !hub.blocked.has(peer) && story.expiresAt > sharedTime()) return;
    throw new Error('История больше недоступна.');
  };
  assertShown();
  const poster = story.preview ?? entry.attachment.delivery?.preview ?? (await preview().catch(() => undefined));
  const replyTo = storyReplySnapshot(entry, poster);
  assertShown();
  const { conversation } = await hub.readyDialog(peer);
  assertShown();
  await new Promise<void>((resolve, reject) => {
    conversation.sendText(text, () => resolve(), { replyTo }).then(resolve, reject);
  });
}

function storyReplySnapshot({ peer, id, attachment }: ServerStoryEntry, poster: string | undefined): ReplyReference {
  const picture = poster ? { thumbnail: poster, mediaKind: attachment.kind } : {};
  const quote = { id, author: peer, text: QUOTE, story: true, ...picture };
  return parseMessageOptions({ replyTo: quote }).replyTo!;
}
