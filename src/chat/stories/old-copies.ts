import { sharedTime } from '@/basics/shared-time';
import type { Attachment } from '@/core/formats/attachment';
import type { StatusStory } from '@/core/formats/special-content';
import { loadAttachment } from '@/core/storage/media/attachment-store';
import { groupBy } from '@/model/activities/chat-steps';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Conversation } from '../personal/conversation/conversation';
import type { Messenger } from '../personal/messenger/messenger';
import { tryAll } from '../try-all';
import { feedOf, type StoryFeed, serverStoryEntries } from './feed';
import { publishServerStory } from './publish';
import { refreshServerStories } from './refresh';

/** A message of the time when statuses travelled as messages, one to each contact. */
type Copy = {
  readonly chat: Conversation;
  readonly message: ChatMessage & { readonly statusStory: StatusStory; readonly attachment: Attachment };
};

/**
 * Restored profiles have such copies in their chats. Those of others go: the server has what still counts. Own ones move
 * there first, as long as they last, and then go from both sides. One that can't be moved yet stays, and holds up no other.
 */
export async function migrateLegacyServerStories(hub: Messenger): Promise<void> {
  const feed = feedOf(hub);
  await feed.runs('old copies', async () => {
    const copies = copiesIn(hub);
    const isOwn = ({ message }: Copy) => message.from === 'me';
    const received = copies.filter(copy => !isOwn(copy));
    await tryAll(groupBy(received, ({ chat }) => chat.peer).values(), some =>
      some[0]!.chat.deleteMessages(some.map(({ message }) => message)),
    );
    await tryAll(groupBy(copies.filter(isOwn), ({ message }) => message.statusStory.id).values(), async some => {
      const story = some[0]!.message.statusStory;
      if (story.expiresAt > sharedTime() && !feed.removals.has(story.id)) await move(feed, some);
      await tryAll(some, ({ chat }) => chat.publications.deleteStory(story));
    });
  });
}

function copiesIn(hub: Messenger): Copy[] {
  return [...hub.dialogs.values()].flatMap(({ conversation: chat, initialized }) =>
    initialized
      ? chat
          .pendingWork()
          .storiesAndCovers.filter(
            (message): message is Copy['message'] =>
              message.statusStory !== undefined && message.attachment !== undefined && message.secureRoom === undefined,
          )
          .map(message => ({ chat, message }))
      : [],
  );
}

/** Fails unless the server has the very same photo or video afterwards. */
async function move({ hub, identity }: StoryFeed, copies: readonly Copy[]): Promise<void> {
  const { statusStory: story } = copies[0]!.message;
  const find = () => serverStoryEntries(hub).find(({ id }) => id === story.id);
  if (!find()) await refreshServerStories(hub);
  if (!find()) {
    const { meta, bytes } = await Promise.any(
      copies.map(({ chat, message }) => loadAttachment(identity, chat.peer, 'me', message.id, message.attachment)),
    );
    await publishServerStory(hub, { story, meta, bytes });
  }
  const entry = find();
  if (!entry || !copies.some(({ message }) => message.attachment.digest === entry.attachment.digest)) {
    throw new Error('Не удалось проверить перенос истории на сервер.');
  }
  await entry.read();
}
