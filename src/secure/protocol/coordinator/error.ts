const MESSAGES: { readonly [code: string]: string } = {
  SECURE_UNPUBLISHED_INVITATION_EXPIRED:
    'Срок неотправленного приглашения истёк. Оно сохранено; требуется повторная проверка защиты чата.',
  SECURE_GENESIS_REVIEW_REQUIRED: 'Приглашение сохранено. Перед отправкой повторно проверьте защиту этого чата.',
  SECURE_DELIVERY_NOT_CONFIRMED: 'Доставка не подтверждена. Копия сохранена на устройстве.',
};

/** Why the coordinator refuses. Callers decide by `code`; `detail` names the room, and the item of its stream if there is one. */
export class SecureConversationError extends Error {
  override name = 'SecureConversationError';

  constructor(
    readonly code: string,
    readonly detail?: { readonly room: string; readonly item?: unknown },
  ) {
    super(MESSAGES[code] ?? code);
  }
}

export function demand(isSound: boolean, code: string): asserts isSound {
  if (!isSound) throw new SecureConversationError(code);
}
