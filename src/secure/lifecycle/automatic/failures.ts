/** The chat is on its way to be secure. What was written for it has not been sent. */
export class SecureChatPreparingError extends Error {
  override name = 'SecureChatPreparingError';
  readonly code = 'SECURE_CHAT_PREPARING';

  constructor() {
    super(
      'Подготавливаем защищённый чат. Сообщение осталось в поле ввода; оно будет доступно для отправки после подключения собеседника.',
    );
  }
}

const NOT_VERIFIED = 'Не удалось автоматически проверить устройства чата. Переписка сохранена.';
const MESSAGES = {
  AUTOMATIC_RECOVERY_REQUIRED:
    'На этом устройстве пока недоступно автоматическое восстановление ключей. Переписка сохранена.',
  AUTOMATIC_PIN_MISMATCH:
    'Ключи устройства собеседника изменились. Прежняя переписка сохранена; отправка новым ключам остановлена.',
  AUTOMATIC_INVALID_MAILBOX: NOT_VERIFIED,
  AUTOMATIC_INVALID_ROOMS: NOT_VERIFIED,
  AUTOMATIC_INVALID_DIRECTORY: NOT_VERIFIED,
  AUTOMATIC_CHALLENGE_CAPACITY: NOT_VERIFIED,
  AUTOMATIC_LOCAL_INTENT_CHANGED: NOT_VERIFIED,
  AUTOMATIC_ROSTER_MISMATCH: NOT_VERIFIED,
  AUTOMATIC_CREATOR_MISMATCH: NOT_VERIFIED,
  AUTOMATIC_ROLES_MISMATCH: NOT_VERIFIED,
  AUTOMATIC_INVITATION_MISMATCH: NOT_VERIFIED,
  AUTOMATIC_GROUP_CREATION_NOT_AUTHORIZED: NOT_VERIFIED,
};

/** Why a chat doesn't become secure by itself. Callers decide by `code`. */
class AutomaticChatError extends Error {
  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}

export function demandAutomatic(isSound: boolean, code: keyof typeof MESSAGES): asserts isSound {
  if (!isSound) throw new AutomaticChatError(code);
}

const JOINING = [
  'AUTOMATIC_LOCAL_INTENT_CHANGED',
  'AUTOMATIC_ROSTER_MISMATCH',
  'AUTOMATIC_GROUP_CREATION_NOT_AUTHORIZED',
] as const satisfies (keyof typeof MESSAGES)[];

/** Whether the chat may become secure once all whom its maker has chosen have joined, and this device has heard of it. */
export function mayStillJoin(failure: unknown): boolean {
  return failure instanceof AutomaticChatError && JOINING.some(code => code === failure.code);
}
