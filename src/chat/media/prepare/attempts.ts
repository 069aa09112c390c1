const MOST_ATTEMPTS = 3;

/**
 * For what earlier runs have begun to prepare, and left: so many may begin it anew by themselves. Where the memory for it is
 * missing, the app would end soon after each start.
 */
export function assertFewAttempts(attempts: number): void {
  if (attempts <= MOST_ATTEMPTS) return;
  throw new Error('Приложение несколько раз закрылось, пока готовило этот файл. Он не отправлен.');
}
