import { open } from '@/core/crypto/sealed-packets';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { readBlockedContacts } from '../messenger/blocked-contacts';
import { isCutShort, isSignal, readInbox } from '../polling/inbox-read';
import type { InboxEnvelope } from './inbox';
import { RefusedContentError } from './refused-content';

/**
 * Takes in what the peer has sent in the ordinary way and still waits at the server. Right after that the chat becomes secure, and
 * nothing comes in that way any more. Fails when something is left that could come in yet.
 */
export async function takeLastEnvelopes(chat: Conversation): Promise<void> {
  const { server, peer, hooks } = chat;
  if ((await readBlockedContacts()).some(({ publicKey }) => publicKey === peer)) return;
  const tried = new Set<string>();
  for (let isWhole = false; !isWhole; ) {
    if (!server || !hooks.canReceiveMessage()) throw new Error('Получение сообщений приостановлено.');
    const { envelopes } = await readInbox(server, peer);
    const waiting = envelopes.filter(envelope => !isSignal(envelope) && !tried.has(envelope.id));
    for (const envelope of waiting) {
      tried.add(envelope.id);
      await chat.inbox.receive(envelope).catch(failure => {
        if (isReadable(chat, envelope) && !(failure instanceof RefusedContentError)) throw failure;
      });
    }
    isWhole = !waiting.length || !isCutShort(envelopes);
  }
}

function isReadable({ identity, peer }: ChatCore, envelope: InboxEnvelope): boolean {
  try {
    open(envelope, identity, peer);
    return true;
  } catch {
    return false;
  }
}
