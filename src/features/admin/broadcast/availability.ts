/*
 * Turns the switch for secure broadcasts into a flag and a text for the page, and a check that
 * throws before letters are sealed.
 */
import { SECURE_BROADCASTS_DISABLED } from '@/net/api/fence/secure-switches';

export const ADMIN_BROADCAST_UNAVAILABLE: boolean = SECURE_BROADCASTS_DISABLED;
export const ADMIN_BROADCAST_UNAVAILABLE_MESSAGE =
  'Рассылки временно недоступны: для них готовится новое шифрование. Личные сообщения в проверенных чатах доступны.';

export function assertAdminBroadcastAvailable(): void {
  if (ADMIN_BROADCAST_UNAVAILABLE) throw new Error(ADMIN_BROADCAST_UNAVAILABLE_MESSAGE);
}
