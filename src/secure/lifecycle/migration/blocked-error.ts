/*
 * Turns counts of what still waits into an error that people can read. The constructor builds the
 * message once, from a phrase for each count that isn't zero and a piece of advice, and keeps the
 * numbers beside it for code that needs them.
 */
import { t } from '@/core/i18n/language';

/** What still waits on this device. */
export type SecureMigrationCounts = {
  /** Old messages and statuses that were kept, but not yet moved into the archive. */
  readonly legacyMessages: number;
  readonly legacyStories: number;
  /** In the secure engine: it tells of a hundred at most. */
  readonly incoming: number;
  readonly outgoing: number;
  readonly storyDrafts: number;
  readonly localOutgoing: number;
  readonly legacyEnvelopes: number;
  readonly activeUploads: number;
};

const MOST_QUEUED = 100;

/** Something old would be left behind. `counts` says what. */
export class SecureMigrationBlockedError extends Error {
  override name = 'SecureMigrationBlockedError';
  readonly code = 'SECURE_MIGRATION_BLOCKED';

  readonly counts: SecureMigrationCounts;

  constructor(counts: SecureMigrationCounts) {
    super(textOf(counts));
    // A frozen copy: whoever passed the counts may go on changing them without altering what the
    // error reports.
    this.counts = Object.freeze({ ...counts });
  }
}

function textOf(counts: SecureMigrationCounts): string {
  const { legacyMessages, legacyStories, incoming, outgoing } = counts;
  // The engine's counts stop at a hundred, so 100 may stand for more: 99 is shown as 99, but 100
  // as “at least 100”.
  const atLeast = (count: number) => (count >= MOST_QUEUED ? t('не менее {0}', [count]) : count);
  // A count of zero makes its `&&` yield 0, which `filter(Boolean)` drops, so only what waits is
  // named.
  const waiting = [
    legacyMessages &&
      t('старые сообщения и заголовки на проверке: {0} (неполных: {1})', [legacyMessages, legacyMessages]),
    legacyStories && t('старые истории на проверке: {0}', [legacyStories]),
    incoming && t('входящие сообщения, ожидающие сохранения: {0}', [atLeast(incoming)]),
    outgoing && t('исходящие сообщения, ожидающие отправки: {0}', [atLeast(outgoing)]),
    counts.storyDrafts && t('неопубликованные черновики историй: {0}', [counts.storyDrafts]),
    counts.localOutgoing && t('локальные сообщения и команды, ожидающие отправки: {0}', [counts.localOutgoing]),
    counts.legacyEnvelopes && t('сохранённые старые конверты отправки: {0}', [counts.legacyEnvelopes]),
    counts.activeUploads && t('подготавливаемые вложения: {0}', [counts.activeUploads]),
  ].filter(Boolean);
  // Old messages or statuses decide the advice even if something is being sent too: with 1 old
  // message and 3 outgoing ones, it is about the archive.
  const advice =
    legacyMessages || legacyStories
      ? t(
          'Непрозрачный старый архив сохранён отдельно. Откройте «Перенос старых данных» и сохраните каждую запись полностью. До проверки всех фрагментов переход заблокирован.',
        )
      : t('Завершите или отмените текущую отправку, затем повторите подготовку защиты.');
  return t('Переход на новую защиту приостановлен: {0}. {1} Аккаунт и все данные сохранены.', [
    waiting.join('; '),
    advice,
  ]);
}
