import { hex } from '@/core/crypto/codecs';
import type { Group } from '@/model/messages/groups/group-record';
import { recordSecureGroupCreationIntent } from '@/secure/lifecycle/creation-intents';
import type { GroupHub } from '../hub/group-hub';
import { type GroupPerson, listedGroup, shareableKeys, takeReply } from './server-change';

/** A creation with its ids, which it keeps as long as the choice is the same. */
export type PendingGroupCreation = {
  readonly fingerprint: string;
  readonly body: {
    readonly requestId: string;
    readonly groupId: string;
    readonly title: string;
    readonly description: string;
    readonly members: readonly string[];
  };
};

export const createGroupOperations = {
  /** After a failure the same choice goes out under the same ids again. */
  async create(this: GroupHub, title: string, members: readonly GroupPerson[], description = ''): Promise<Group> {
    this.assertOpen();
    const choice = { title, description, members: shareableKeys(members).sort() };
    const fingerprint = JSON.stringify(choice);
    if (this.pendingCreate?.fingerprint !== fingerprint) {
      const ids = { requestId: hex(this.random(16)), groupId: hex(this.random(16)) };
      this.pendingCreate = { fingerprint, body: { ...ids, ...choice } };
    }
    const creation = this.pendingCreate;
    const identity = { ...this.identity };
    const guard = () => {
      this.assertOpen();
      this.hooks.guardProfile?.();
      if (this.pendingCreate !== creation || !this.sameDirectoryIdentity(identity)) {
        throw new Error('Профиль или выбор участников изменился.');
      }
    };
    const group = await createAtServer(this, '/api/groups/create', creation.body, guard);
    this.pendingCreate = undefined;
    return group;
  },
};

/** `guard` runs around every wait, and fails when the creation is no longer wanted. `check` fails for a wrong group. */
export async function createAtServer(
  hub: GroupHub,
  path: string,
  body: PendingGroupCreation['body'],
  guard: () => void,
  check: (reply: unknown) => void = () => {},
): Promise<Group> {
  const { groupId } = body;
  guard();
  await recordSecureGroupCreationIntent(hub.storage, hub.identity, hub.random, body, guard);
  guard();
  const reply = await hub.api.groupRequest(path, body);
  guard();
  check(reply);
  const group = await takeReply(hub, reply, groupId);
  guard();
  return listedGroup(hub, groupId) ?? group;
}
