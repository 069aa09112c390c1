import type { SocialLetter } from '@/model/letters/social-letter';
import type { SocialState } from '@/model/letters/social-state';

export type Meeting = {
  state: SocialState;
  /** The own key. */
  me: string;
  /** By the shared time. */
  now: number;
  online: boolean;
};

/** How a letter for two stands, in Russian. */
export function togetherMailboxStatus(letter: SocialLetter, { state, me, now, online }: Meeting): string {
  const { id, peer, from, status, openedAt, declinedAt, secureFailure } = letter;
  const isOwn = from === 'me';
  if (openedAt !== undefined) return 'Открыли вместе';
  if (declinedAt !== undefined) return 'Подарок не принят';
  if (secureFailure) return 'Не доставлено';
  if (isOwn && status === 'pending') return 'Ожидает отправки';
  if (isOwn && status === 'queued') return 'Отправляем…';
  if (!online) return 'Для открытия нужна связь';
  const owner = isOwn ? me : peer;
  const session = state.sessions.find(each => each.id === id && each.owner === owner && each.peer === peer);
  if (session?.revoked || session?.hidden) return 'Конверт недоступен';
  if (session?.declinedAt !== undefined) return 'Подарок не принят';
  if (!session?.delivered) return isOwn ? 'Доставляем конверт…' : 'Получаем вложения…';
  if (session.openAt !== undefined) return 'Открываем вместе…';
  if (session.ownReadyUntil > now) return 'Ждём собеседника';
  return session.peerReadyUntil > now ? 'Нужна ваша готовность' : 'Можно открыть вместе';
}

/** The opened letters of one month, which is named by `openedAt`. */
export type AlbumMonth = { key: string; time: number; letters: SocialLetter[] };

/** The letters by the month in which they were opened. Months and letters keep the order of the list. */
export function albumMonths(letters: readonly SocialLetter[]): AlbumMonth[] {
  const months = new Map<string, AlbumMonth>();
  for (const letter of letters) {
    const time = letter.openedAt ?? letter.time;
    const date = new Date(time);
    const key = `${date.getFullYear()}-${date.getMonth()}`;
    const month = months.get(key) ?? { key, time, letters: [] };
    month.letters.push(letter);
    months.set(key, month);
  }
  return [...months.values()];
}
