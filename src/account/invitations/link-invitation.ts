import { isHex, isIdentifier, isRecord, isTime, LATEST_TIME } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { wrongReply } from '@/basics/wrong-reply';
import { hex } from '@/core/crypto/codecs';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { listContacts, saveContact } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { accessClient, pendingInvitation, prepareAccess } from '@/net/api/access/access-client';
import { type ContactInvitation, makeInvitation, parseInvitation } from '@/net/api/access/invitation';
import { webOrigin } from '@/net/api/access/launch-link';
import type { ServerAccess } from '@/net/api/access/server-access';
import { isRefusal, statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { clearLaunch } from '../opening-link';
import { FOREIGN_RECEIPT, openPairing, type PairingReceipt, sealPairing } from './pairing-receipt';

const MODE = 'vps-relay';
const LONGEST_NAME = 40;
const PAUSE_MS = 3000;

/** A link that the user has shared, and the key that opens the answer to it. */
export type PendingLinkInvitation = {
  id: string;
  expires: number;
  /** The server that knows the invitation. */
  url: string;
  pairingKey: string;
  /** The link itself. */
  code: string;
};

/** The link that was shared last, as long as it can be answered. */
export async function pendingLinkInvitation(): Promise<PendingLinkInvitation | undefined> {
  const stored = await pendingInvitation(MODE);
  return isPending(stored) && stored.expires > sharedTime() ? stored : undefined;
}

export function forgetLinkInvitation(): Promise<unknown> {
  return pendingInvitation(MODE, null);
}

/**
 * Whoever has joined by the link is a stranger, who mustn't see when the user is there, nor write or call. Somebody who is a
 * contact in another way stays one.
 */
export async function refuseLinked(
  { url }: PendingLinkInvitation,
  { publicKey }: Pick<PairingReceipt, 'publicKey'>,
): Promise<void> {
  if (!(await listContacts()).some(contact => contact.publicKey === publicKey)) {
    const client = await accessClient(url, MODE);
    await client.removeContact(publicKey, hex(random(16))).finally(() => client.close());
  }
  await forgetLinkInvitation();
}

/** A link for one person: the one shared last, where that is still good. */
export async function linkInvitation(url: string, displayName: string): Promise<PendingLinkInvitation> {
  const origin = webOrigin() ?? url;
  const held = await pendingLinkInvitation();
  if (held?.url === url) {
    const code = makeInvitation(parseInvitation(held.code), origin);
    if (code !== held.code) await pendingInvitation(MODE, { ...held, code });
    return { ...held, code };
  }
  const { id, expires, token } = await createInvitation(url);
  const pairing = { id, key: hex(random(32)) };
  const { publicKey } = await getIdentity();
  const access = { url, enrollment: token };
  const code = makeInvitation({ v: 1, name: linkName(displayName), publicKey, mode: MODE, access, pairing }, origin);
  const invitation = { id, expires, url, pairingKey: pairing.key, code };
  await pendingInvitation(MODE, invitation);
  return invitation;
}

async function askWhoJoined(
  client: ServerClient,
  invitation: PendingLinkInvitation,
): Promise<PairingReceipt | undefined> {
  const { id, pairingKey } = invitation;
  const status = await client.invitationStatus(id);
  const { guest, receipt } = isRecord(status) ? status : {};
  try {
    const peer = receipt ? openPairing(receipt, pairingKey, id, MODE) : undefined;
    // Earlier servers don't say whom they have let in.
    if (guest === undefined || guest === peer?.publicKey) return peer;
    throw new Error(FOREIGN_RECEIPT);
  } catch (failure) {
    // Whoever doesn't name themselves would see when the user is there, and nobody could refuse them.
    if (isIdentifier(guest, 64)) await refuseLinked(invitation, { publicKey: guest });
    throw failure;
  }
}

/**
 * Who has joined by the link that was shared last, and isn't added or refused yet. `known` is what the last question gave.
 * From then on the link has no end.
 */
export async function joinedByLink(
  client: () => Promise<ServerClient>,
  known: PairingReceipt | undefined,
): Promise<PairingReceipt | undefined> {
  const held = await pendingInvitation(MODE);
  if (!isPending(held)) return undefined;
  if (known?.invitationId === held.id) return known;
  try {
    const peer = await askWhoJoined(await client(), held);
    if (!peer) return undefined;
    // The user may have decided meanwhile, on the page that asks too.
    const current = await pendingInvitation(MODE);
    if (!isPending(current) || current.id !== held.id) return undefined;
    await pendingInvitation(MODE, { ...current, expires: LATEST_TIME });
    return peer;
  } catch (failure) {
    if (statusOf(failure) === 404 && held.expires <= sharedTime()) await forgetLinkInvitation();
    return undefined;
  }
}

/** Asks who has joined by the link, again and again until somebody has. Gives back the function that ends it. */
export function watchAnswer(
  invitation: PendingLinkInvitation,
  tell: { joined: (peer: PairingReceipt) => void; failed: (failure: unknown) => void; waiting: () => void },
): () => void {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const opening = accessClient(invitation.url, MODE);
  const ask = async () => {
    try {
      const peer = await askWhoJoined(await opening, invitation);
      if (isOver) return;
      if (peer) return tell.joined(peer);
      tell.waiting();
    } catch (failure) {
      if (isOver) return;
      tell.failed(failure);
    }
    timer = setTimeout(ask, PAUSE_MS);
  };
  void ask();
  return () => {
    isOver = true;
    clearTimeout(timer);
    opening.then(
      client => client.close(),
      () => {},
    );
  };
}

/** Joins the server of a link. Whoever sent an invitation becomes a contact, and learns the own name. */
export async function join(
  access: ServerAccess,
  invitation: ContactInvitation | undefined,
  displayName: string,
): Promise<Contact | undefined> {
  const name = linkName(displayName);
  const { publicKey } = await getIdentity();
  const pairing = invitation?.pairing;
  const receipt =
    pairing && sealPairing({ publicKey, name, mode: MODE, invitationId: pairing.id }, pairing.key, random);
  try {
    await prepareAccess(access, MODE, name, invitation?.publicKey, receipt);
  } catch (failure) {
    // A link that was used is offered no more.
    if (isRefusal(failure)) clearLaunch();
    throw failure;
  }
  try {
    return invitation && (await addLinkedContact(invitation));
  } finally {
    // Not before: whoever leaves the app meanwhile would have neither the contact nor the link.
    clearLaunch();
  }
}

/** Makes a contact of somebody met by a link. Whoever is one already, by a code perhaps, stays as they are. */
export async function addLinkedContact({ publicKey, name }: { publicKey: string; name: string }): Promise<Contact> {
  const known = (await listContacts()).find(contact => contact.publicKey === publicKey);
  if (known) return known;
  const contact: Contact = { publicKey, name, nameIsCustom: false, mode: MODE };
  await saveContact(contact);
  return contact;
}

async function createInvitation(url: string): Promise<{ id: string; expires: number; token: string }> {
  const client = await accessClient(url, MODE);
  try {
    const reply = await client.createInvitation();
    if (!isRecord(reply)) throw wrongReply();
    const { id, expires, token } = reply;
    if (!isHex(id, 64) || !isHex(token, 64) || !isTime(expires)) throw wrongReply();
    return { id, expires, token };
  } finally {
    client.close();
  }
}

function isPending(value: unknown): value is PendingLinkInvitation {
  return (
    isRecord(value) &&
    isHex(value.id, 64) &&
    isHex(value.pairingKey, 64) &&
    typeof value.expires === 'number' &&
    typeof value.url === 'string' &&
    typeof value.code === 'string'
  );
}

/** The own name counts characters, links count code units: one full of emoji would make a link that nobody can read. */
function linkName(name: string): string {
  let fitting = '';
  for (const character of name) {
    if (fitting.length + character.length > LONGEST_NAME) break;
    fitting += character;
  }
  return fitting.trim();
}
