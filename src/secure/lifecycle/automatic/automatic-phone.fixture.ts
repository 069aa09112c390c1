/*
 * Joins the automatic secure chats to a test person, so that a test can drive several devices in
 * one process against a running server. Identity and groups are taken from the person, contacts
 * are filled in by `befriend`, and proofs go through the app's own storage modules. Intents are
 * computed anew at each call, so they follow whatever contacts and groups exist at that moment.
 * One abort signal stands for the open profile: after `leave`, work that goes through the lease
 * fails.
 */
import type { UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { Contact } from '@/model/contacts/contact-record';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { isUnusedChatRecovery } from '@/net/api/fence/unused-recovery';
import { randomBytes } from '@/platform/random';
import { secureContextKey, secureConversationId } from '@/secure/protocol/trust/chat-context';
import { SecureClient } from '../../../../server/testing/secure-client';
import { groupsOf } from '../../../../server/testing/test-group';
import { connect } from '../../../../server/testing/test-person';
import { AutomaticSecureChats } from './chats';
import { listIntents } from './intents';
import { createDeviceProofs } from './proofs';

/** A device of somebody whose chats must all be secure. Only what the engine and the server do is between two of them. */
export class AutomaticPhone extends SecureClient {
  readonly contacts: Contact[] = [];
  readonly #session = new AbortController();
  readonly identity: Identity = {
    publicKey: this.person.key,
    secretKey: hex(this.person.secretKey),
    historyKey: this.person.proof,
  };
  readonly chats = new AutomaticSecureChats({
    owner: this.account,
    lease: {
      signal: this.#session.signal,
      check: () => this.#check(),
      // Checks after the work, not before: a result that arrives when the profile has already been
      // left is dropped with SECURE_CLOSED instead of being used.
      wait: async work => {
        const result = await work;
        this.#check();
        return result;
      },
      identity: async () => this.identity,
    },
    store: this.bridge,
    random: randomBytes,
    proofs: createDeviceProofs(
      this.account,
      { ledger: socialLetterStorage, blobs: attachmentBlobs, random: randomBytes, identity: async () => this.identity },
      () => this.#check(),
    ),
    // Both have to agree: the status must count as unused for this account, and the server must
    // answer with a literal `true`. A missing field therefore counts as a refusal.
    isUnused: async status => {
      const answer = await this.client.ordinaryMessagingStatus();
      return isUnusedChatRecovery(this.account, status) && (answer as UnknownRecord).ordinaryAllowed === true;
    },
    session: async () => ({ client: this.client, coordinator: this.coordinator }),
    contacts: async () => this.contacts,
    intents: () => this.intents(),
  });

  #check(): void {
    if (this.#session.signal.aborted) throw new Error('SECURE_CLOSED');
  }

  /** Another profile is opened. */
  leave(): void {
    this.#session.abort();
    this.chats.close();
  }

  /**
   * Encrypts the person's current groups as local storage would hold them. Keys that begin with
   * `roda.groups` get that text, and others are read from the real storage, where
   * `recordSecureGroupCreationIntent` leaves a maker's choice.
   */
  async intents() {
    const groups = encryptLocal(await groupsOf(this.person), this.identity, randomBytes);
    const read = async (key: string) => (key.startsWith('roda.groups') ? groups : socialLetterStorage.get(key));
    return listIntents(this.identity, { contacts: async () => this.contacts, read });
  }

  /**
   * The `!` hides a miss: without a contact or group for the context this gives undefined, so
   * befriend or make the group first.
   */
  async intent(context: SecureChatContext) {
    const key = secureContextKey(context);
    return (await this.intents()).find(intent => secureContextKey(intent.context) === key)!;
  }

  /**
   * Goes by this device's own fences, not by what the server lists. Without a status the answer is
   * false.
   */
  async isSecure(context: SecureChatContext): Promise<boolean> {
    const room = secureConversationId(context);
    return (await this.status())?.fences.some(fence => fence.room === room) ?? false;
  }
}

export async function befriend(one: AutomaticPhone, other: AutomaticPhone): Promise<SecureChatContext> {
  const pairEpoch = await connect(one.person, other.person);
  for (const [phone, { person }] of [
    [one, other],
    [other, one],
  ] as const) {
    const { key: publicKey, name, accountId } = person;
    phone.contacts.push({ publicKey, name, accountId, pairEpoch, mode: 'vps-relay' });
  }
  // Sorted, so that both sides name the same context, whichever phone is passed first.
  return { kind: 'peer', accounts: [one.account, other.account].sort() as [string, string], pairEpoch };
}
