import { failureText } from '@/core/i18n/failure-text';
import { SecureChatRejectedError } from '@/secure/protocol/chat/received-message';

/** What came breaks the rules of the group: it will never be any better, and is set aside. */
export class GroupProtocolError extends SecureChatRejectedError {
  override name = 'GroupProtocolError';
}

/** Stands above the button that sends it to them. */
export const AUDIENCE_CHANGED =
  'Состав чата изменился. То, что ждёт отправки, ещё никто не получил. Отправить всё нынешним участникам?';

/** The message was written for other people than those who would get it now. */
export class GroupAudienceChangedError extends Error {
  override name = 'GroupAudienceChangedError';

  constructor() {
    super(AUDIENCE_CHANGED);
  }
}

/** The group has changed in some other way: whoever is in it now was there when the message was written. */
export class GroupRevisedError extends GroupAudienceChangedError {
  override name = 'GroupRevisedError';
}

/** The server's old history doesn't belong into a group that is secure by now. */
export class LegacyGroupHistoryBlockedError extends Error {
  override name = 'LegacyGroupHistoryBlockedError';

  constructor() {
    super(
      'Старая серверная история не загружена в защищённый чат. Локальная переписка сохранена; для серверного архива потребуется отдельное восстановление.',
    );
  }
}

/** What a screen says of a failure. */
export function errorText(failure: unknown): string {
  return failureText(failure, 'Не удалось обновить общий чат.');
}

/** For a check of what came from others: its failure lies in what was sent. */
export function protocol<Result>(check: () => Result): Result {
  try {
    return check();
  } catch (failure) {
    throw new GroupProtocolError(errorText(failure));
  }
}
