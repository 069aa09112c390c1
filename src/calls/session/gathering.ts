import type { PeerConnection } from '@/platform/peer-connection';

const LONGEST_GATHERING = 15_000;

/**
 * Waits until the own description names all ways to reach this device, for a contact who takes them in no other form. Some
 * are enough when the search takes too long.
 */
export async function gathered(connection: PeerConnection): Promise<void> {
  const hasAny = () => /^a=candidate:/m.test(connection.localDescription?.sdp ?? '');
  if (connection.iceGatheringState !== 'complete') {
    const isInTime = await new Promise<boolean>(resolve => {
      const finish = (isComplete: boolean) => {
        clearTimeout(deadline);
        connection.removeEventListener('icegatheringstatechange', check);
        resolve(isComplete);
      };
      const check = () => connection.iceGatheringState === 'complete' && finish(true);
      const deadline = setTimeout(() => finish(false), LONGEST_GATHERING);
      connection.addEventListener('icegatheringstatechange', check);
    });
    if (!isInTime && !hasAny()) throw new Error('Нет адресов для соединения за 15 секунд. Режим не изменён.');
  }
  if (!hasAny()) throw new Error('Нет доступных адресов для выбранного режима.');
}
