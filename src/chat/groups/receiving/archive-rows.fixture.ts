/*
 * Makes archive rows for tests by really encrypting them: each call builds a group wire in the
 * author's name and wraps it in the fields that a server would add. The counter lives in the
 * closure, so rows from one rowsFor call are numbered in the order in which they were asked for.
 */
import type { Group } from '@/model/messages/groups/group-record';
import { createGroupWire, type GroupWireKind } from '@/model/messages/groups/group-wire';
import { randomBytes } from '@/platform/random';
import { idOf, type Person } from '../groups.fixture';
import type { GroupInboxRow } from '../hub/hub-records';
import { groupStorage } from '../storage/group-storage';

/** How the members of a group write to `reader`: each call is a row that the server keeps for them, numbered from 1. */
export function rowsFor(reader: Person, group: Group) {
  const epochOf = ({ publicKey }: Person) => group.members.find(member => member.publicKey === publicKey)!.epoch;
  let seq = 0;
  return async (
    author: Person,
    kind: GroupWireKind,
    message: number,
    data: object,
    more: object = {},
  ): Promise<GroupInboxRow & { seq: number }> => {
    seq++;
    const { id: groupId, revision, members } = group;
    // The one number gives both the message id and its time, so the same number again means the
    // same message.
    const said = { groupId, revision, epoch: epochOf(author), kind, messageId: idOf(message), time: message, members };
    const wire = await createGroupWire({ ...said, data: { ...data } }, author, randomBytes, groupStorage.digest);
    // The expiry lies far ahead, so rows count as current. `more` is spread last and can replace
    // any field, even seq.
    return {
      ...{ groupId, revision, kind, seq, format: 2, id: wire.id, createdAt: 1, expiresAt: 9e12 },
      ...{ sender: author.publicKey, senderEpoch: epochOf(author), senderName: author.name, senderColorIndex: 1 },
      ...{ recipient: reader.publicKey, recipientEpoch: epochOf(reader), payload: wire.payload },
      capsule: wire.deliveries.find(({ recipient }) => recipient === reader.publicKey),
      ...more,
    };
  };
}
