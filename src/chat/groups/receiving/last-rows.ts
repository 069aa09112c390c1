import type { GroupConversation } from '../conversation/group-conversation';

/** A longer chat would take too long to look through before it becomes secure. */
const MOST_MESSAGES = 5000;

/**
 * Takes in what the server's history has and this device doesn't. Right after that the group becomes secure, and nothing comes in
 * from there any more.
 */
export async function takeLastRows(chat: GroupConversation): Promise<void> {
  if (chat.hub.protocol !== 2) return;
  await readOnwards(chat, 'after', () => chat.syncHistory(true));
  await readOnwards(chat, 'before', async () => {
    if (chat.messages.length < MOST_MESSAGES) await chat.loadOlder();
  });
}

/** Reads on as long as that leads anywhere. What runs already may have been asked for too early. */
export async function readOnwards(
  chat: GroupConversation,
  direction: 'before' | 'after',
  read: () => Promise<void>,
): Promise<void> {
  await chat.historySync?.catch(() => {});
  let reached: number | undefined;
  do {
    reached = chat.history?.[direction];
    await read();
  } while (chat.history?.[direction] !== reached);
}
