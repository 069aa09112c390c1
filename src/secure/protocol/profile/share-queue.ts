import { systemShareModule } from '@/native/system-share';

const MOST_JOBS = 200;

/** Fails while something that other apps shared into the owner's chats still waits to be sent. */
export async function assertNativeShareDrained(owner: string): Promise<void> {
  const jobs: unknown = JSON.parse(await systemShareModule().jobs(owner));
  if (!Array.isArray(jobs) || jobs.length > MOST_JOBS) {
    throw new Error('Не удалось проверить очередь системной отправки. Данные не изменены.');
  }
  if (jobs.length > 0) {
    throw new Error('Дождитесь отправки вложений из системного меню «Поделиться», затем повторите действие.');
  }
}
