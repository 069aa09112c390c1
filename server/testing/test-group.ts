/*
 * Makes groups through the server's API and seals messages for them with the app's own wire code.
 * A group is created by its admin, and each invited person then accepts. Sending reads the group
 * as the sender's device lists it, takes revision and epoch from there, seals, and posts; reading
 * goes the other way, with the reader's own epoch. Nothing is cached, so each helper works on what
 * the server says at that moment.
 */
import { createHash, randomBytes } from 'node:crypto';
import { invitedTo, parseGroup } from '@/model/messages/groups/group-record';
import { createGroupWire, decodeGroupArchive, type GroupWireKind } from '@/model/messages/groups/group-wire';
import { type Answer, randomHex, type TestPerson } from './test-person';

export const sha256 = async (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

const identityOf = ({ key, secretKey }: TestPerson) => ({
  publicKey: key,
  secretKey: Buffer.from(secretKey).toString('hex'),
  historyKey: '',
});

/** The groups that the devices of a person list. */
export async function groupsOf(person: TestPerson) {
  const { groups } = (await person.get('/api/groups?directory=&includeTogether=true')).body;
  return (groups as unknown[]).map(group => parseGroup(group));
}

/**
 * Somebody who doesn't list the group gets undefined in spite of the type, and the caller fails on
 * the first field that it reads.
 */
export async function groupOf(person: TestPerson, id: string) {
  return (await groupsOf(person)).find(group => group.id === id)!;
}

/**
 * Gives a new id at each call. To repeat a request, a test has to keep the object and pass it on.
 */
export const newRequest = () => ({ requestId: randomHex(32) });

/** A change of a group as its device knows the group now. */
export async function changeGroup(person: TestPerson, id: string, path: string, more: object = {}): Promise<Answer> {
  // Fetched right before the change, so it is up to date. `more` is spread last and can replace
  // it, for instance with an older revision.
  const { revision } = await groupOf(person, id);
  return person.post(`/api/groups/${path}`, { ...newRequest(), groupId: id, revision, ...more });
}

export async function join(person: TestPerson, groupId: string): Promise<void> {
  const { items } = (await person.get('/api/groups/invitations')).body;
  // The decision takes the id of the invitation, not that of the group. Without an invitation this
  // line throws.
  const { id } = items.find((item: { groupId: string }) => item.groupId === groupId);
  const answer = await person.post('/api/groups/invitations/decision', { id, accept: true });
  if (answer.status !== 200) throw new Error(answer.body.error);
}

/** A group of `admin` and others, all of whom have joined. */
export async function newGroup(admin: TestPerson, others: readonly TestPerson[]): Promise<string> {
  const groupId = randomHex(32);
  const members = others.map(({ key }) => key);
  const body = { ...newRequest(), groupId, title: 'Friends', description: '', members };
  const created = await admin.post('/api/groups/create', body);
  if (created.status !== 200) throw new Error(created.body.error);
  // One after another, so that people join in the order of `others`.
  for (const other of others) await join(other, groupId);
  return groupId;
}

/** A message as a device seals it for the group that it knows. */
export async function sealForGroup(
  sender: TestPerson,
  groupId: string,
  text: string,
  {
    kind = 'text',
    data = {},
    group,
  }: { kind?: GroupWireKind; data?: object; group?: Awaited<ReturnType<typeof groupOf>> } = {},
) {
  // A test can pass a `group` that it fetched earlier, to seal as a device that has missed a
  // change since then.
  const known = group ?? (await groupOf(sender, groupId));
  const { revision } = known;
  // The sender must be among the members of the group used here, or there is no epoch to seal
  // with.
  const { epoch } = known.members.find(({ publicKey }) => publicKey === sender.key)!;
  const head = { groupId, revision, epoch, kind, messageId: randomHex(32), time: Date.now() };
  const wire = await createGroupWire(
    { ...head, members: known.members, invited: invitedTo(known), data: { text, ...data } },
    identityOf(sender),
    length => randomBytes(length),
    sha256,
  );
  // The wire names an epoch in each delivery; what is posted goes without it.
  const capsules = wire.deliveries.map(({ epoch: _epoch, ...capsule }) => capsule);
  return { groupId, revision, id: wire.id, kind, payload: wire.payload, capsules };
}

/**
 * `more` is laid over the sealed message, so a test can make the outer fields disagree with what
 * was sealed. A refusal doesn't throw: it comes back in `answer`.
 */
export async function sendToGroup(sender: TestPerson, groupId: string, text: string, more: object = {}) {
  const message = { ...(await sealForGroup(sender, groupId, text)), ...more };
  return { ...message, answer: await sender.post('/api/groups/history/send', message) };
}

/** What a person reads in rows of the server. Each must be sealed for their present stay. */
export async function textsIn(reader: TestPerson, rows: readonly { groupId: string }[]): Promise<unknown[]> {
  const groups = await groupsOf(reader);
  return Promise.all(
    rows.map(async row => {
      const { epoch } = groups
        .find(({ id }) => id === row.groupId)!
        .members.find(({ publicKey }) => publicKey === reader.key)!;
      // One row that can't be opened rejects the whole call. The texts otherwise keep the order of
      // the rows.
      const { packet } = await decodeGroupArchive(row, identityOf(reader), row.groupId, epoch, sha256);
      return packet.data.text;
    }),
  );
}

export async function inboxOf(person: TestPerson) {
  return (await person.get('/api/groups/history/inbox')).body.items;
}
