/** The text of a failure for the user, still to be translated. */
export function failureText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}
