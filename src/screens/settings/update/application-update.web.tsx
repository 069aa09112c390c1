/** A browser has the newest app with each reload. */
export function NativeApplicationUpdate(): null {
  return null;
}
