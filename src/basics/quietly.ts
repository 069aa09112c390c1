/** Does what nobody depends on: a failure gives nothing, and ends nothing else. */
export async function quietly<Result>(work: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await work();
  } catch {
    return undefined;
  }
}
