import { isHex, isIntegerWithin, isRecord, isTime } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { SharedContact } from '@/model/contacts/contact-list';

/** Somebody else's account, as the server names it. */
export type CodePeer = SharedContact & { login?: string };

/** A short code by which two people become contacts, as the server sees it at the moment. */
export type ContactCodeItem = {
  id: string;
  /** "ready" until somebody enters it, "claimed" until the issuer decides, then "accepted"; any other code is over. */
  state: string;
  /** Whether the own account issued it. */
  outgoing: boolean;
  /** The peer of the accepted code becomes a contact without a question. */
  autoAccept: boolean;
  peer?: CodePeer;
  /** Somebody new who has followed the installation link and waits for the code. */
  waitingPeer?: { accountId: string; name: string };
  /** Only in the answer to whoever issues it, as is the token that the installation link carries. */
  code?: string;
  setupToken?: string;
  expires?: number;
};

/** Whose code somebody has typed. */
export type CodePreview = { name: string; login: string; isContact: boolean };

/** The server's list. An item of another form is left out: it must not keep the others from being handled. */
export function readContactCodes(reply: unknown): ContactCodeItem[] {
  if (!isRecord(reply) || !Array.isArray(reply.items)) throw wrongReply();
  return reply.items.flatMap(item => itemOf(item) ?? []);
}

export function readContactCode(reply: unknown): ContactCodeItem {
  const item = itemOf(reply);
  if (!item) throw wrongReply();
  return item;
}

export function readCodePreview(reply: unknown): CodePreview {
  const peer = isRecord(reply) ? reply.peer : undefined;
  if (!isRecord(reply) || !isRecord(peer) || typeof peer.name !== 'string') throw wrongReply();
  return { name: peer.name, login: textOf(peer.login) ?? '', isContact: reply.exists === true };
}

/** Whom the issuer of a code has accepted, by the server's reply. */
export function readAcceptedPeer(reply: unknown): CodePeer | undefined {
  return isRecord(reply) ? peerOf(reply.peer) : undefined;
}

/** The connection with whoever has that phone number; nothing when nobody has. */
export function readPhoneContact(reply: unknown): ContactCodeItem | undefined {
  return isRecord(reply) && reply.found === true && reply.contact ? readContactCode(reply.contact) : undefined;
}

function itemOf(value: unknown): ContactCodeItem | undefined {
  // The id goes into the account's copy of the profile, which takes no other.
  if (!isRecord(value) || !isHex(value.id, 32) || typeof value.state !== 'string') return undefined;
  const { id, state, outgoing, autoAccept, expires } = value;
  return {
    id,
    state,
    outgoing: outgoing === true,
    autoAccept: autoAccept === true,
    peer: peerOf(value.peer),
    waitingPeer: waitingPeerOf(value.waitingPeer),
    code: textOf(value.code),
    setupToken: textOf(value.setupToken),
    expires: isTime(expires) ? expires : undefined,
  };
}

function peerOf(value: unknown): CodePeer | undefined {
  if (!isRecord(value) || !isHex(value.publicKey, 64) || typeof value.name !== 'string') return undefined;
  const { publicKey, name, testSlot } = value;
  return {
    publicKey,
    name,
    login: textOf(value.login),
    accountId: textOf(value.accountId),
    pairEpoch: textOf(value.pairEpoch),
    service: textOf(value.service),
    photo: textOf(value.photo),
    testSlot: isIntegerWithin(testSlot, 0) ? testSlot : undefined,
  };
}

function waitingPeerOf(value: unknown): ContactCodeItem['waitingPeer'] {
  if (!isRecord(value) || !isHex(value.accountId, 32) || typeof value.name !== 'string') return undefined;
  return { accountId: value.accountId, name: value.name };
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
