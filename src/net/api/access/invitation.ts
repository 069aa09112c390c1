import { isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import { isMode } from '@/core/formats/connection-mode';
import { isPersonName, plainName } from '@/core/formats/plain-name';
import { checkAccess, type ServerAccess, serverOrigin } from './server-access';

/** Lets somebody new join the server and become a contact of the inviter in one step. */
export type ContactInvitation = {
  v: 1;
  name: string;
  publicKey: string;
  mode: 'vps-relay';
  access?: ServerAccess;
  /** The server's invitation, and the key that seals the newcomer's receipt. */
  pairing?: { id: string; key: string };
};

const LONGEST_TEXT = 8000;
// untranslated: a mark on the wire
const TEXT_MARK = 'МАРН:';
const LINK_MARK = '#contact=';

/** Reads an invitation in either form, link or text. */
export function parseInvitation(text: string): ContactInvitation {
  let invitation: ContactInvitation | 'of an older app';
  try {
    invitation = readInvitation(text);
  } catch {
    throw new Error('Приглашение не прочитано. Скопируйте его целиком, без изменений.');
  }
  if (invitation === 'of an older app') {
    throw new Error('Это приглашение прежней версии. Попросите собеседника обновить «RUVI» и прислать новую ссылку.');
  }
  return invitation;
}

/** A link when it is known where pages are served, otherwise a text. Fails when `parseInvitation` wouldn't read it. */
export function makeInvitation(invitation: ContactInvitation, origin?: string): string {
  const encoded = encodeURIComponent(JSON.stringify(invitation));
  const text = origin === undefined ? TEXT_MARK + encoded : `${serverOrigin(origin)}/open.html${LINK_MARK}${encoded}`;
  parseInvitation(text);
  return text;
}

function readInvitation(text: string): ContactInvitation | 'of an older app' {
  if (text.length > LONGEST_TEXT) throw new Error('too long');
  const invitation: unknown = JSON.parse(decodeURIComponent(encodedPart(text.trim())));
  if (!isRecord(invitation)) throw new Error('no record');
  const { v, name, publicKey, mode, access, pairing } = invitation;
  if (v !== 1 || !isPersonName(name) || !isIdentifier(publicKey, 64) || !isMode(mode)) throw new Error('invalid');
  if (mode !== 'vps-relay') return 'of an older app';

  const checkedAccess = access === undefined ? undefined : checkAccess(access);
  return {
    v,
    name: plainName(name),
    publicKey,
    mode,
    ...(checkedAccess && { access: checkedAccess }),
    ...(pairing !== undefined && { pairing: readPairing(pairing, checkedAccess) }),
  };
}

function encodedPart(text: string): string {
  if (text.startsWith(TEXT_MARK)) return text.slice(TEXT_MARK.length);
  const { hash } = new URL(text);
  return hash.startsWith(LINK_MARK) ? hash.slice(LINK_MARK.length) : hash;
}

function readPairing(pairing: unknown, access: ServerAccess | undefined): { id: string; key: string } {
  if (!access?.enrollment || !isRecord(pairing)) throw new Error('invalid pairing');
  const { id, key } = pairing;
  if (!isHex(id, 64) || !isHex(key, 64)) throw new Error('invalid pairing');
  return { id, key };
}
