import { isHex, isOneOf, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { hasPendingPersonalWithdrawal } from '@/model/messages/withdrawal-markers';
import type { EnvelopeWithdrawalTarget } from '@/net/api/operations/envelope-sessions';

/** An own letter that is taken back, until the server has confirmed it. */
export type EnvelopeWithdrawal = EnvelopeWithdrawalTarget & {
  /** The letter stays here, hidden, until the server has answered. */
  readonly recallOnly?: true;
};

type Withdrawals = readonly EnvelopeWithdrawal[];

export async function readWithdrawals(identity: Identity): Promise<Withdrawals> {
  return open(await socialLetterStorage.get(keyOf(identity)), identity);
}

/** A letter that is on the list already stays there as it is. */
export function addWithdrawal(identity: Identity, withdrawal: EnvelopeWithdrawal): Promise<void> {
  return change(identity, list => (list.some(isOf(withdrawal)) ? list : [...list, withdrawal]));
}

export function dropWithdrawal(identity: Identity, withdrawal: EnvelopeWithdrawal): Promise<void> {
  const isDropped = isOf(withdrawal);
  return change(identity, list => (list.some(isDropped) ? list.filter(each => !isDropped(each)) : list));
}

/**
 * Whether an own letter is being taken back. `withPersonal` also counts the withdrawal of its copy in the secure chat,
 * `withRecalls` those that wait for the server's consent.
 */
export async function envelopeWithdrawalPending(
  identity: Identity,
  peer: string,
  id: string,
  withPersonal = false,
  withRecalls = false,
): Promise<boolean> {
  if (withPersonal && (await hasPendingPersonalWithdrawal(identity, peer, id))) return true;
  const withdrawal = (await readWithdrawals(identity)).find(isOf({ peer, id }));
  return withdrawal !== undefined && (withRecalls || !withdrawal.recallOnly);
}

function keyOf({ publicKey }: Identity): string {
  return `roda.envelope-withdrawals.v1:${publicKey}`;
}

function change(identity: Identity, update: (list: Withdrawals) => Withdrawals): Promise<void> {
  return socialLetterStorage.change(keyOf(identity), text => {
    const list = open(text, identity);
    const next = update(list);
    if (next === list) return text;
    return next.length ? encryptLocal(next, identity, random) : null;
  });
}

function open(text: string | null, identity: Identity): Withdrawals {
  const list = text === null ? [] : decryptLocal(text, identity);
  if (!Array.isArray(list) || !list.every(isWithdrawal)) throw new Error('Неверный статус конверта.');
  return list;
}

function isWithdrawal(value: unknown): value is EnvelopeWithdrawal {
  if (!isRecord(value)) return false;
  const { peer, id, mode, recallOnly, room, device } = value;
  const isPlain = room === undefined && device === undefined;
  return (
    isHex(peer, 64) &&
    isHex(id, 32) &&
    isOneOf(mode, ['support', 'together']) &&
    isOneOf(recallOnly, [undefined, true]) &&
    (isPlain || (isHex(room, 64) && isHex(device, 32)))
  );
}

function isOf({ peer, id }: Pick<EnvelopeWithdrawal, 'peer' | 'id'>): (other: EnvelopeWithdrawal) => boolean {
  return other => other.peer === peer && other.id === id;
}
