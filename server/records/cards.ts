import { cutContactName } from '../ground/fields';
import type { Server } from '../ground/server';
import { findPair } from './pairs';
import { personByKey } from './people';

/** A person as somebody else's device adds them to its contacts. */
export type Card = {
  publicKey: string;
  name: string;
  login?: string;
  accountId?: string;
  pairEpoch?: string;
};

/** The card of `peer` for `viewer`. It names the epoch that holds now; pairs made by a link have none on the devices. */
export function cardFor(server: Server, viewer: string, peer: string, name: string): Card {
  const person = personByKey(server, peer);
  const pair = findPair(server, viewer, peer);
  return {
    publicKey: peer,
    name,
    ...(person?.login && { login: person.login }),
    ...(person && { accountId: person.accountId }),
    ...(pair?.active === 1 && pair.linked === 0 && { pairEpoch: pair.epoch }),
  };
}

/** The name that a person has published, or else their login. */
export function publishedName(server: Server, key: string): string {
  const profile = server.sql<{ name: string }>('SELECT name FROM profiles WHERE key = ?').get(key);
  return (profile && cutContactName(profile.name)) || personByKey(server, key)?.login || 'Rivu';
}
