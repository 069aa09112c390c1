import type { IncomingHttpHeaders } from 'node:http';
import type { UnknownRecord } from '@/basics/record-checks';
import type { Person } from '../records/people';
import type { Instances } from '../records/presence';
import type { Clearing, ClearingUp } from './clearing';
import type { Sql } from './database';
import type { Holding } from './disk-room';
import type { EventTopic } from './event-stream';
import type { Mail } from './mail';
import { Refusal } from './refusal';
import type { Secret } from './secret';
import type { Tries } from './tries';
import type { Web } from './web';

/** What every area works with. */
export type Server = {
  readonly sql: Sql;
  /** Where everything is kept. */
  readonly folder: string;
  /** Milliseconds since 1970; a test sets its own clock. */
  now(): number;
  readonly secret: Secret;
  readonly tries: Tries;
  readonly events: Events;
  readonly instances: Instances;
  /** What other areas must do in the transaction of a change. */
  readonly follow: Aftermath;
  readonly clearing: ClearingUp;
  /** Where the relay for calls listens (UDP). */
  readonly relayPort: number;
  readonly confirmation: Confirmation;
  readonly mail: Mail;
  readonly web: Web;
  readonly settings: AreaSettings;
};

export type AreaSettings = {
  readonly serverId: string;
  /** One-time tokens, each of which lets one key without an account in. */
  readonly invites: readonly string[];
  /** The server keeps recovery keys, so that a code from a letter alone is enough for a new password. */
  readonly emailOnlyRecovery: boolean;
  /** People read and accept the legal documents before they register. */
  readonly asksConsent: boolean;
  /** Chats may move to secure rooms. */
  readonly hasSecureRelay: boolean;
  /** Each login or public key makes one administrator. */
  readonly administrators: readonly string[];
  /** Of the product's two servers, which share nothing: in Russia, or abroad. */
  readonly region: 'ru' | 'eea';
  /** The logins of those who choose the quality of their calls, until an administrator decides. */
  readonly dedicated: readonly string[];
};

export type Events = {
  /** Tells all clients of these people, once the running transaction is over. */
  changed(people: readonly string[], topic: EventTopic): void;
  ticket(person: string): string;
  /** Ends the connections of a person whose token is no longer valid. */
  drop(person: string): void;
};

/** How the server reaches somebody who has no account yet. */
export type Confirmation = {
  /** Nobody can call a server on its developer's machine: there a call confirms itself. */
  readonly confirmsCalls: boolean;
  sendsLetters(): boolean;
  sendCode(email: string, code: string): void;
  /** Writes a code where only whoever runs the server reads it. */
  showCode(login: string, code: string): void;
};

export type Aftermath = {
  /** `recipient` has taken the envelope or file `id` of `sender`, on one device at least. */
  acknowledged(recipient: string, sender: string, id: string): void;
  /** No device of `recipient` waits for it any more. */
  finished(recipient: string, sender: string, id: string): void;
  /** `sender` has taken back what `recipient` hadn't received yet. */
  withdrawn(recipient: string, sender: string, id: string): void;
  /** `sender` lets go of what they have sent under `id`, whatever it is. */
  revoked(sender: string, id: string): void;
  pairEnded(one: string, other: string): void;
};

export type Area = {
  /** SQL that creates what the area keeps, unless it is there. What belongs to one person goes with `people`. */
  readonly tables?: string;
  /** Tables with a column `expires` whose rows go when their time has come. */
  readonly expiring?: readonly string[];
  readonly holdings?: readonly Holding[];
  open(server: Server): AreaWork;
};

export type AreaWork = {
  /** By method and path: `GET /api/inbox`. */
  readonly routes: Readonly<Record<string, Route>>;
  readonly after?: Partial<Aftermath>;
  readonly clear?: Partial<Clearing>;
  /** Called every few seconds. */
  readonly upkeep?: () => void;
};

export type Request = {
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  /** The network from which it came: guesses are counted for each. */
  readonly network: string;
  /** The JSON object of a POST; empty for a GET and for a binary body. */
  readonly body: UnknownRecord;
  /** A binary body, where the route takes one and the request has its type. */
  readonly bytes?: Buffer;
  /** The bearer token, of the right form but perhaps unknown. */
  readonly token?: string;
};

/** Answers within one transaction: a refusal undoes everything. Plain values are sent as JSON. */
export type Route = {
  /** The longest binary body for each type that the route takes beside JSON. */
  readonly binary?: ReadonlyMap<string, number>;
  /** Bytes of the longest JSON body, where that is more than elsewhere. */
  readonly longestJson?: number;
  /** What has to wait for others is done first, outside of the transaction. */
  readonly before?: (request: Request, caller: Person | undefined) => Promise<void>;
  /** Nothing is read of what a stranger sends here. */
  readonly needsToken?: true;
  readonly answer: (request: Request, caller: Person | undefined) => unknown;
};

export class Reply {
  readonly status: number;
  readonly type: string;
  readonly body: Buffer;
  constructor(status: number, body: Buffer | object, type = 'application/json') {
    this.status = status;
    this.type = type;
    this.body = Buffer.isBuffer(body) ? body : Buffer.from(JSON.stringify(body));
  }
}

/**
 * A reply of `length` bytes that is read while it is sent, after the transaction. What ends its chunks early breaks the
 * connection off.
 */
export class LongReply {
  readonly status = 200;
  readonly type: string;
  readonly length: number;
  readonly chunks: Iterable<Buffer>;
  constructor(type: string, length: number, chunks: Iterable<Buffer>) {
    this.type = type;
    this.length = length;
    this.chunks = chunks;
  }
}

export const OK = { ok: true } as const;

/** A route that needs no token. */
export function forAnyone(answer: (request: Request) => unknown): Route {
  return { answer: request => answer(request) };
}

/** A route for everybody with a valid token. */
export function forPeople(
  answer: (request: Request, caller: Person) => unknown,
  options: Pick<Route, 'binary' | 'longestJson' | 'before'> = {},
): Route {
  return { ...options, needsToken: true, answer: (request, caller) => answer(request, requireCaller(caller)) };
}

export function requireCaller(caller: Person | undefined): Person {
  if (!caller) throw new Refusal(401, 'Войдите в аккаунт, чтобы продолжить.');
  return caller;
}

/** A route for those who have a login, too. */
export function forAccounts(answer: (request: Request, caller: Person & { login: string }) => unknown): Route {
  return forPeople((request, caller) => {
    if (caller.login === null) {
      throw new Refusal(428, 'Для приглашения создайте аккаунт или войдите в существующий.');
    }
    return answer(request, { ...caller, login: caller.login });
  });
}
