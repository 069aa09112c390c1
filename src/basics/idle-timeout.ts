/** Like `setTimeout`, for what nobody needs once the work is done: under Node it doesn't keep the process alive. */
export function setIdleTimeout(task: () => void, milliseconds?: number): ReturnType<typeof setTimeout> {
  const timer = setTimeout(task, milliseconds);
  (timer as { unref?: () => void }).unref?.();
  return timer;
}
