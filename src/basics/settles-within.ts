/** What the work gives if it settles in time. It goes on in any case, and can still be waited for. */
export async function resultWithin<Result>(work: Promise<Result>, milliseconds: number): Promise<Result | undefined> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const time = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), milliseconds);
  });
  return Promise.race([work, time]).finally(() => clearTimeout(timer));
}

/** Whether the work has ended in time, well or not. */
export async function settlesWithin(work: Promise<unknown>, milliseconds: number): Promise<boolean> {
  const settled = work.then(
    () => true,
    () => true,
  );
  return (await resultWithin(settled, milliseconds)) ?? false;
}
