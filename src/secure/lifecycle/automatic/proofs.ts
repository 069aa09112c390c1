/*
 * Keeps three journals for a profile: the questions that its device has asked, the answers that it
 * has given, and the messages that it has turned down. They live in ProfileRecords, and each
 * change is given as a function from the old list to the new one. The functions that read a
 * journal also tidy it, leaving out what has expired or grown too old, so the limits on new
 * entries count only what is left. Damaged journals of questions throw instead of being taken for
 * empty ones.
 */
import { isExactRecord, isHex, isOneOf, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { isSameRecord, ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import { type HandoverChallenge, parseHandoverChallenge } from '@/secure/protocol/trust/device-handover';

/** What this device has asked of another one. It is kept until it is answered or has expired. */
export type SentChallenge = {
  /** Of the secure engine. */
  readonly instance: string;
  readonly recipientDevice: string;
  readonly challenge: HandoverChallenge;
  /** The engine takes an answer to "enroll" as a proof; "wake" only makes the other device look. */
  readonly mode: 'enroll' | 'wake';
  readonly groupId?: string;
};

/** An answer of this device. The same one goes out again when the same is asked again. */
type Answer = {
  readonly owner: string;
  readonly nonce: string;
  readonly expiresAt: number;
  readonly request: unknown;
  readonly box: SealedBox;
};

type Rejection = {
  readonly time: number;
  readonly nonce: unknown;
  readonly reason: RejectionReason;
  readonly row: unknown;
};

export type RejectionReason = 'invalid-challenge' | 'invalid-handover';

/** What one device knows of the proofs that it and others have asked of each other. */
export type DeviceProofs = {
  challenges(): Promise<readonly SentChallenge[]>;
  change(update: (challenges: readonly SentChallenge[]) => readonly SentChallenge[]): Promise<void>;
  /** The answer to a challenge, sealed once. */
  answer(request: unknown, challenge: HandoverChallenge, seal: () => SealedBox): Promise<SealedBox>;
  reject(row: UnknownRecord, reason: RejectionReason): Promise<void>;
};

export const MOST_PROOFS = 128;
/**
 * A day: 24 × 60 × 60 × 1000 milliseconds.
 */
const REJECTED_MS = 86_400_000;
/**
 * Compared with the length of a JSON string, so it counts UTF-16 units and not bytes.
 */
const LONGEST_JOURNAL = 16_777_216;
const CHANGED = { profile: 'SECURE_CLOSED' };
const JOURNAL_FULL = 'Журнал проверок устройств заполнен.';

/** `guard` fails once the work for the profile's chats must end. */
export function createDeviceProofs(owner: string, sources: RecordSources, guard: () => void): DeviceProofs {
  const open = () => ProfileRecords.open(owner, sources, CHANGED, guard);
  // The owner is part of the key, so profiles on the same device don't share journals.
  const keyOf = (kind: string) => `roda.secure-auto-${kind}.v3:${owner}`;
  const readChallenges = (held: unknown) => parseChallenges(held, owner, sharedTime());

  return {
    async challenges() {
      return (await open()).read(keyOf('challenges'), readChallenges);
    },

    async change(update) {
      await (await open()).change(keyOf('challenges'), readChallenges, update);
    },

    async answer(request, { owner: asking, nonce, expiresAt }, seal) {
      let box: SealedBox | undefined;
      // The box is carried out of the update through the variable above. It is returned after the
      // change has gone through, so a caller never gets an answer to send whose storing has
      // failed.
      await (await open()).change(keyOf('responses'), readAnswers, answers => {
        const known = answers.find(answer => answer.owner === asking && answer.nonce === nonce);
        // The same account and nonce with different contents is an error: the stored box was
        // sealed for the first request, and mustn't go out for another.
        if (known && !isSameRecord(known.request, request)) throw new Error('Запрос проверки устройства изменился.');
        // A full journal refuses new questions, but still answers known ones. With 127 answers one
        // more fits; with 128 it throws, in step with what readAnswers accepts.
        if (!known && answers.length >= MOST_PROOFS) throw new Error('Слишком много ожидающих проверок устройств.');
        box = known?.box ?? seal();
        return known ? answers : [...answers, { owner: asking, nonce, expiresAt, request, box }];
      });
      if (!box) throw new Error('Не удалось сохранить ответ проверки.');
      return box;
    },

    async reject(row, reason) {
      const time = sharedTime();
      const nonce = isRecord(row.challenge) ? row.challenge.nonce : undefined;
      await (await open()).change(keyOf('rejected'), readRejections, rejections => {
        // The first rejection of a nonce stays as it is, with its time and reason, so a message
        // that comes again on each pass doesn't fill the journal.
        if (rejections.some(rejection => rejection.nonce === nonce)) return rejections;
        const next = [...rejections, { time, nonce, reason, row }];
        if (next.length > MOST_PROOFS || JSON.stringify(next).length > LONGEST_JOURNAL) throw new Error(JOURNAL_FULL);
        return next;
      });
    },
  };
}

function parseChallenges(held: unknown, owner: string, now: number): readonly SentChallenge[] {
  if (held === undefined) return [];
  if (!Array.isArray(held) || held.length > MOST_PROOFS) throw new Error('Повреждены сохранённые проверки устройств.');
  // Expired questions go before the strict checks, so an old one can't make the journal
  // unreadable. A record of the wrong shape doesn't count as expired: it stays in, and throws
  // below.
  return held
    .filter(record => !isExpired(isRecord(record) && record.challenge, now))
    .map(record => {
      if (
        !isExactRecord(record, ['instance', 'recipientDevice', 'challenge', 'mode'], ['groupId']) ||
        !isHex(record.instance, 32) ||
        !isHex(record.recipientDevice, 32) ||
        !isOneOf(record.mode, ['enroll', 'wake']) ||
        !(record.groupId === undefined || isHex(record.groupId, 32))
      ) {
        throw new Error('Повреждена проверка устройства.');
      }
      const challenge = parseHandoverChallenge(record.challenge, now);
      if (challenge.owner !== owner) throw new Error('Проверка принадлежит другому профилю.');
      return { ...record, challenge } as SentChallenge;
    });
}

function readAnswers(held: unknown): readonly Answer[] {
  if (held === undefined) return [];
  if (!Array.isArray(held) || held.length > MOST_PROOFS) throw new Error('Повреждены ответы проверки устройств.');
  const now = sharedTime();
  return held.filter(answer => !isExpired(answer, now));
}

function readRejections(held: unknown): readonly Rejection[] {
  if (held === undefined) return [];
  if (!Array.isArray(held)) throw new Error('Повреждён журнал проверок устройств.');
  // With a time of 100,000,000 the border is 13,600,000: a rejection from exactly then is dropped,
  // one from a millisecond later is kept. One without a time fails the comparison and is dropped
  // as well.
  const oldest = sharedTime() - REJECTED_MS;
  return held.filter(rejection => isRecord(rejection) && (rejection.time as number) > oldest);
}

/**
 * The moment of expiry counts as expired: 1000 is over at 1000, 1001 is not. Without a numeric
 * expiresAt the value counts as live, and is left to the caller's other checks.
 */
function isExpired(value: unknown, now: number): boolean {
  return isRecord(value) && typeof value.expiresAt === 'number' && value.expiresAt <= now;
}
