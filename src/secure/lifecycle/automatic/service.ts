/*
 * Holds the automatic chats of the profile that was used last and offers two ways in: preparing
 * one chat, or running over all of them. Both go through `chatsOf`, which hands out the same
 * object while the owner matches and the lease isn't aborted, and otherwise builds a new one
 * around a fresh lease. That lease is what the parts share: the proofs get its check, the intents
 * are read under it, and its abort closes the chats.
 */
import { random } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { listContacts } from '@/model/contacts/contact-list';
import { type ChatLease, leaseChats } from '@/secure/protocol/chat/chat-lease';
import { allowUnusedChatRecovery } from '@/secure/protocol/chat/ordinary-permit';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { type SecureChatTarget, secureChatContext } from '@/secure/protocol/chat/target';
import { secureMessaging } from '@/secure/protocol/engine/bridge';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import { AutomaticSecureChats } from './chats';
import { SecureChatPreparingError } from './failures';
import { type AutomaticSecureIntent, listIntents } from './intents';
import { createDeviceProofs } from './proofs';

/** Those of the profile that was open last: they end with its lease. */
let open: { readonly lease: ChatLease; readonly chats: AutomaticSecureChats } | undefined;

function chatsOf(owner: string): AutomaticSecureChats {
  // The owner alone isn't enough: once the lease is aborted its chats are closed, so even the same
  // owner needs new ones.
  if (open && open.chats.tools.owner === owner && !open.lease.signal.aborted) return open.chats;
  const lease = leaseChats(owner);
  const chats = new AutomaticSecureChats({
    ...{ owner, lease, random, store: secureMessaging, contacts: listContacts },
    proofs: createDeviceProofs(owner, deviceRecords('SECURE_CLOSED'), lease.check),
    isUnused: status => allowUnusedChatRecovery(owner, status),
    session: () => secureMessagingSession(owner),
    intents: () => intentsOf(lease),
  });
  lease.signal.addEventListener('abort', () => chats.close());
  open = { lease, chats };
  return chats;
}

async function intentsOf(lease: ChatLease): Promise<AutomaticSecureIntent[]> {
  const identity = await lease.identity();
  return lease.wait(listIntents(identity, { contacts: listContacts, read: socialLetterStorage.get }));
}

/** Resolves once the chat is secure. */
export async function automaticallyPrepareSecureChat(owner: string, target: SecureChatTarget): Promise<void> {
  // Contexts are compared by key, as two objects that describe the same chat are not equal by
  // `===`.
  const key = secureContextKey(secureChatContext(owner, target));
  const chats = chatsOf(owner);
  const intent = (await chats.tools.intents()).find(({ context }) => secureContextKey(context) === key);
  if (!intent) throw new SecureChatPreparingError();
  await chats.prepare(intent);
}

/** Looks after all chats once. */
export async function synchronizeAutomaticSecureChats(owner: string): Promise<void> {
  await chatsOf(owner).run();
}
