/** Settles with the run, or after `longestMs` without waiting for it any longer. */
export async function endedInTime(
  run: (input: unknown) => Promise<void>,
  input: unknown,
  longestMs: number,
): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<void>(resolve => {
    timer = setTimeout(resolve, longestMs);
  });
  try {
    await Promise.race([run(input), tooLate]);
  } finally {
    clearTimeout(timer);
  }
}
