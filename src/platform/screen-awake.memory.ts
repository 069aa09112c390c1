/** What keeps a test's screen on. */
export const awakeKeys = new Set<string>();

export async function keepScreenAwake(key: string, on: boolean): Promise<void> {
  if (on) awakeKeys.add(key);
  else awakeKeys.delete(key);
}
