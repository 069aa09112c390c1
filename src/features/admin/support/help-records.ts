import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { fieldReaders } from '@/net/api/records/field-readers';

/** Somebody who has written to the support. */
export type AdminHelpEntry = {
  readonly publicKey: string;
  readonly name: string;
  readonly login: string;
  /** How many of their messages wait for an answer. */
  readonly pending: number;
  /** Of several entries for one person the one that is listed. */
  readonly latest: boolean;
};

export type AdminHelpOverview = {
  /** Which mailbox hears that somebody has written; empty where none does, missing where there is no support. */
  readonly email?: string;
  readonly retentionDays?: number;
  /** Whoever has waited longest comes first. */
  readonly items: readonly AdminHelpEntry[];
};

/** What the server names its entries by. It gets them back as they came. */
type Place = string | number;

export type AdminHelpAttachment = { readonly part: Place; readonly name: string; readonly bytes: number };

export type AdminHelpMessage = {
  readonly seq: number;
  readonly isAnswer: boolean;
  readonly name: string;
  readonly login: string;
  readonly time: number;
  readonly text: string;
  /** The beginning of what it answers; empty when it isn't a reply. */
  readonly quoted: string;
  readonly attachments: readonly AdminHelpAttachment[];
  /** Who has answered. */
  readonly actor: string;
  /** Whether a request was. */
  readonly answered: boolean;
};

export type AdminHelpThread = {
  readonly user: string;
  readonly items: readonly AdminHelpMessage[];
  /** The newest message of the person. */
  readonly lastIncoming?: Place | undefined;
  /** Where older messages begin; missing when all are here. */
  readonly nextBefore?: Place | undefined;
};

/** An answer on its way. With the same `id` it arrives once, however often it is sent. */
export type AdminHelpReply = {
  readonly recipient: string;
  readonly text: string;
  readonly id: string;
  /** The newest message that its author had read. */
  readonly through?: Place;
};

const { checked, record, key, integer, list } = fieldReaders(wrongReply);

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
const place = (value: unknown): Place => checked(value, isPlace);
const isPlace = (value: unknown): value is Place => typeof value === 'string' || Number.isSafeInteger(value);

/** The optional place `name` of a reply, which may also be null. */
function optionalPlace<Name extends string>(reply: UnknownRecord, name: Name): { [name in Name]?: Place } {
  return (isPlace(reply[name]) ? { [name]: reply[name] } : {}) as { [name in Name]?: Place };
}

export function parseHelpOverview(value: unknown): AdminHelpOverview {
  const { email, retentionDays, items } = record(value);
  return {
    ...(typeof email === 'string' && { email }),
    ...(Number.isFinite(retentionDays) && { retentionDays: retentionDays as number }),
    items: list(items, parseEntry),
  };
}

function parseEntry(value: unknown): AdminHelpEntry {
  const { publicKey, name, login, pending, latest } = record(value);
  return {
    publicKey: key(publicKey),
    name: textOf(name),
    login: textOf(login),
    pending: integer(pending, 0),
    latest: latest === true,
  };
}

export function parseHelpThread(value: unknown): AdminHelpThread {
  const reply = record(value);
  return {
    user: key(reply.user),
    items: list(reply.items, parseMessage),
    ...optionalPlace(reply, 'lastIncoming'),
    ...optionalPlace(reply, 'nextBefore'),
  };
}

function parseMessage(value: unknown): AdminHelpMessage {
  const { seq, direction, name, login, time, text, quoted, attachments, actor, answered } = record(value);
  return {
    seq: integer(seq, 0),
    isAnswer: direction === 'out',
    name: textOf(name),
    login: textOf(login),
    time: integer(time, 0),
    text: textOf(text),
    quoted: textOf(quoted),
    attachments: attachments === undefined ? [] : list(attachments, parseAttachment),
    actor: textOf(actor),
    answered: answered === true,
  };
}

function parseAttachment(value: unknown): AdminHelpAttachment {
  const { part, name, bytes } = record(value);
  return { part: place(part), name: textOf(name), bytes: integer(bytes, 0) };
}

export function parseHelpFile(value: unknown): { name: string; base64: string } {
  const { name, base64 }: UnknownRecord = isRecord(value) ? value : {};
  return { name: textOf(name), base64: checked(base64, text => typeof text === 'string') as string };
}
