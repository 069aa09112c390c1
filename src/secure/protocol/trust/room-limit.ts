/** As many secure rooms as one device keeps. */
export const SECURE_LOCAL_ROOM_CAPACITY = 64;

export function secureLocalRoomLimitError(): Error & { code: 'SECURE_LOCAL_ROOM_LIMIT' } {
  const text =
    'На этом устройстве уже сохранены 64 защищённых чата. Для нового чата пока нет места. Переписка в существующих чатах доступна.';
  return Object.assign(new Error(text), { code: 'SECURE_LOCAL_ROOM_LIMIT' } as const);
}
