import { LATEST_TIME } from '@/basics/record-checks';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';

/**
 * How the server answers: "unconfigured" without an access to it, "unauthorized" when it doesn't know this device, "deleted"
 * when it has deleted the account.
 */
export type ServerState = 'checking' | 'unconfigured' | 'online' | 'offline' | 'unauthorized' | 'deleted';

export type PeerPresence = {
  state: string;
  /** Milliseconds since the epoch, by the server's clock. */
  lastSeenAt?: unknown;
  /** The server's clock and this device's, when the entry was received. */
  serverTime?: number;
  observedAt?: number;
};

const MINUTE = 60_000;
const HOUR = 3_600_000;

const clockText = dateWriter({ hour: '2-digit', minute: '2-digit' });
const dayText = dateWriter({ day: '2-digit', month: '2-digit', year: 'numeric' });

/** What a chat says of the other person. */
export function presenceLabel(presence: PeerPresence | undefined, server: ServerState | undefined): string {
  if (server !== 'online') return t('Статус собеседника неизвестен');
  if (presence?.state === 'online') return t('на связи');
  if (presence?.state === 'busy') return t('Занят · сервер доступен');
  const lastSeen = lastSeenLabel(presence);
  return lastSeen === '-' ? t('Не в сети') : lastSeen;
}

/** "-" when nobody knows. The time that passed is measured by the server's clock where it is known: the phone's may be wrong. */
export function lastSeenLabel(presence: PeerPresence | undefined, now = Date.now()): string {
  const { lastSeenAt, serverTime, observedAt } = presence ?? {};
  if (typeof lastSeenAt !== 'number' || !(lastSeenAt > 0 && lastSeenAt <= LATEST_TIME)) return '-';
  const elapsed =
    isFiniteNumber(serverTime) && isFiniteNumber(observedAt)
      ? Math.max(0, serverTime - lastSeenAt) + Math.max(0, now - observedAt)
      : Math.max(0, now - lastSeenAt);
  if (elapsed < MINUTE) return t('был(а) только что');
  if (elapsed < HOUR) return t('был(а) {0} мин назад', [Math.floor(elapsed / MINUTE)]);

  const seen = new Date(lastSeenAt);
  const today = new Date(lastSeenAt + elapsed);
  if (isSameDay(seen, today)) return t('был(а) сегодня в {0}', [clockText(lastSeenAt)]);
  // By the calendar: a day may have 23 or 25 hours.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (isSameDay(seen, yesterday)) return t('был(а) вчера в {0}', [clockText(lastSeenAt)]);
  return t('был(а) ') + dayText(lastSeenAt);
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function isSameDay(one: Date, other: Date): boolean {
  return one.toDateString() === other.toDateString();
}
