const outages = new WeakSet<object>();

/** Notes that a failure lies in the way to the server, and not in what was to be done: once that is free, it may succeed. */
export function outage<Failure>(failure: Failure): Failure {
  if (failure instanceof Error) outages.add(failure);
  return failure;
}

export function isOutage(failure: unknown): boolean {
  return failure instanceof Error && outages.has(failure);
}

/** What anything fails with for which a browser has to fetch a part of the app, and can't. */
export function missingPart(): Error {
  return outage(new Error('Не удалось подключиться. Проверьте интернет и попробуйте снова.'));
}

/** A part of the app that is loaded on demand. */
export const fetched = <Part>(part: Promise<Part>): Promise<Part> => part.catch(() => Promise.reject(missingPart()));
