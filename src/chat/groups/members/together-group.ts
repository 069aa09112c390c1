/*
 * Creates the group that discusses a shared card, and holds on to the first choice of people for
 * that card. The choice is checked, then stored with fresh ids before the server is asked, so a
 * later try repeats the same request even after a restart. The server's reply is accepted only if
 * it describes exactly the group that was asked for. One guard runs between these steps and stops
 * the work when the hub closes or the profile changes.
 */
import { areDistinct, isHex, isIdentifier, isOneOf, isRecord, isTextWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { type Group, groupKey } from '@/model/messages/groups/group-record';
import { parseListedGroup } from '../hub/directory-merge';
import type { GroupHub } from '../hub/group-hub';
import { changeRecord } from '../storage/sealed-record';
import { createAtServer, type PendingGroupCreation } from './create-group';
import { type GroupPerson, shareableKeys } from './server-change';

type TogetherBody = PendingGroupCreation['body'] & { readonly tool: 'point' | 'surprise'; readonly cardId: string };
/**
 * What the user decides, without the two random ids.
 */
type TogetherChoice = Omit<TogetherBody, 'requestId' | 'groupId'>;

/**
 * These limits leave out the creator, whose own key is refused in the list: 11 others make a group
 * of 12.
 */
const MOST_MEMBERS = { point: 99, surprise: 11 };

export const togetherGroupOperations = {
  /** The one group that talks about a shared card. */
  createTogether(
    this: GroupHub,
    tool: 'point' | 'surprise',
    cardId: string,
    title: string,
    members: readonly GroupPerson[],
    description = '',
  ): Promise<Group> {
    // Sorting makes the same people in another order the same choice, both in the name here and in
    // the stored fingerprint.
    const keys = members.map(({ publicKey }) => publicKey).sort();
    const name = JSON.stringify([tool, cardId, title, description, keys]);
    return this.togetherCreates(name, async () => {
      this.assertOpen();
      const choice = { tool, cardId, title, description, members: keys };
      checkChoice(this, choice);
      shareableKeys(members);
      // A snapshot for the guard to compare with, since the hub's identity may change during the
      // awaits.
      const identity = { ...this.identity };
      const guard = () => {
        this.assertOpen();
        this.hooks.guardProfile?.();
        if (!this.sameDirectoryIdentity(identity)) throw new Error('Профиль изменился.');
      };
      const body = await keepChoice(this, choice, guard);
      return createAtServer(this, '/api/groups/together/create', body, guard, reply => checkGroup(this, reply, body));
    });
  },
};

function checkChoice({ publicKey }: GroupHub, { tool, cardId, title, description, members }: TogetherChoice): void {
  const isCard = isOneOf(tool, ['point', 'surprise']) && isHex(cardId, 32);
  // A single space passes the length check, so the trimmed title is tested as well.
  if (!isCard || !isTextWithin(title, 1, 80) || !title.trim() || !isTextWithin(description, 0, 500)) {
    throw new Error('Неверное обсуждение.');
  }
  const isSound =
    members.length >= 1 &&
    members.length <= MOST_MEMBERS[tool] &&
    areDistinct(members) &&
    members.every(key => groupKey(key) && key !== publicKey);
  if (!isSound) throw new Error('Неверный состав обсуждения.');
}

/** A card has one group for good, with the people who were chosen first. */
async function keepChoice(hub: GroupHub, choice: TogetherChoice, guard: () => void): Promise<TogetherBody> {
  const { storage, identity, random, publicKey } = hub;
  const { tool, cardId } = choice;
  // The text depends on the order of the fields, so reordering them in `choice` would make stored
  // choices look changed.
  const fingerprint = JSON.stringify(choice);
  let body: TogetherBody = { ...choice, requestId: hex(random(16)), groupId: hex(random(16)) };
  guard();
  // The key names the card but neither title nor people, so a different choice for the same card
  // meets the old record and is refused.
  await changeRecord(storage, `roda.group-together-create.v1:${publicKey}:${tool}:${cardId}`, identity, value => {
    guard();
    if (value === undefined) return { v: 1, fingerprint, body };
    // The kept ids replace the fresh ones made above, and the record is written back as it was.
    body = parseKept(value, fingerprint);
    return value;
  });
  guard();
  return body;
}

function parseKept(value: unknown, fingerprint: string): TogetherBody {
  const body = isRecord(value) && value.v === 1 && value.fingerprint === fingerprint ? value.body : undefined;
  if (isRecord(body) && isIdentifier(body.requestId, 32) && isIdentifier(body.groupId, 32)) {
    const { requestId, groupId, ...choice } = body;
    // The body itself is compared too, as it is what gets sent.
    if (JSON.stringify(choice) === fingerprint) return body as TogetherBody;
  }
  throw new Error('Сохранённый выбор участников обсуждения изменился.');
}

/** The talk is about a gift, or a place to meet: nobody else may have come into it. */
function checkGroup({ publicKey }: GroupHub, reply: unknown, body: TogetherBody): void {
  const {
    id,
    state,
    purpose,
    pendingMembers = [],
    members,
  } = parseListedGroup(isRecord(reply) ? reply.group : undefined);
  const people = members.map(member => member.publicKey).sort();
  const administrators = members.filter(({ role }) => role === 'admin').map(member => member.publicKey);
  // Sorted keys are compared as text: if Boris was asked for and Clara came along, three keys
  // stand against two and the reply is refused. The creator must also be the sole administrator.
  const isSound =
    id === body.groupId &&
    state === 'active' &&
    purpose?.tool === body.tool &&
    purpose.cardId === body.cardId &&
    purpose.creator === publicKey &&
    !pendingMembers.length &&
    people.join() === [publicKey, ...body.members].sort().join() &&
    administrators.join() === publicKey;
  if (!isSound) throw new Error('Состав обсуждения не подтверждён.');
}
