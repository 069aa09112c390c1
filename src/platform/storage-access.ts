/** Whether the device lets the app keep a profile. A phone always does; a browser may refuse, for example in a private window. */
export async function canKeepProfile(): Promise<boolean> {
  return true;
}
