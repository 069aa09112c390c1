/** Whether the device lets the app keep a profile. A phone always does; a browser may refuse, for example in a private window. */
export async function canKeepProfile(): Promise<boolean> {
  return true;
}

/** Whether all that the app keeps is deleted when nobody opens it for a week, as an iPhone does with what tabs keep. */
export const isLostWhenIdle = async (): Promise<boolean> => false;
