import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { groupsKey } from '@/core/crypto/profile/stored-keys';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import { type Group, isGroupActive, parseGroup } from '@/model/messages/groups/group-record';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { secureChatContext } from '@/secure/protocol/chat/target';
import { readAuthorizedAutomaticGroupIntent, secureGroupCreationIntentKey } from '../creation-intents';

/** A chat that may become secure without anybody doing something for it. Keys are in ascending order. */
export type AutomaticSecureIntent = {
  readonly context: SecureChatContext;
  /** Everybody who must be in its room, and nobody else. */
  readonly accounts: readonly string[];
  /** Whose device may found the room. The first one's does. */
  readonly administrators: readonly string[];
  /** Groups: their user chose exactly these members on this device. */
  readonly createAuthorized?: boolean;
  /** Groups: some have been invited, and may join yet. */
  readonly isGathering?: boolean;
};

export type IntentSources = {
  contacts(): Promise<readonly Contact[]>;
  /** The stored text of a key. */
  read(key: string): Promise<string | null>;
};

const MOST_GROUPS = 10_000;

export async function listIntents(
  identity: Identity,
  { contacts, read }: IntentSources,
): Promise<AutomaticSecureIntent[]> {
  const owner = identity.publicKey;
  const peers = (await contacts()).filter(contact => isPerson(contact) && contact.mode !== 'p2p-offline');
  const intents = peers.map(({ publicKey: peer, pairEpoch: epoch }): AutomaticSecureIntent => {
    const accounts = [owner, peer].sort();
    const context = secureChatContext(owner, { kind: 'peer', peer, ...(epoch !== undefined && { epoch }) });
    return { context, accounts, administrators: accounts };
  });
  for (const group of readGroups(await read(groupsKey(owner)), identity)) {
    const { id: groupId, members, pendingMembers = [] } = group;
    const accounts = members.map(({ publicKey }) => publicKey).sort();
    if (!isGroupActive(group) || !accounts.includes(owner)) continue;
    const administrators = members
      .filter(({ role }) => role === 'admin')
      .map(({ publicKey }) => publicKey)
      .sort();
    const isOwn = administrators.length === 1 && administrators[0] === owner;
    const chosen = isOwn ? await read(secureGroupCreationIntentKey(owner, groupId)) : null;
    const createAuthorized = readAuthorizedAutomaticGroupIntent(chosen, identity, {
      ...{ groupId, accounts, administrators },
    });
    const isGathering = pendingMembers.length > 0;
    intents.push({ context: { kind: 'group', groupId }, accounts, administrators, createAuthorized, isGathering });
  }
  return intents;
}

function readGroups(stored: string | null, identity: Identity): Group[] {
  const groups = stored === null ? [] : decryptLocal(stored, identity);
  if (!Array.isArray(groups) || groups.length > MOST_GROUPS) {
    throw new Error('Не удалось прочитать список общих чатов.');
  }
  return groups.map(group => parseGroup(group));
}
