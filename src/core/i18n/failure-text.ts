import { readableFailure } from './readable-errors';

/** A failure's own words, or `otherwise` when it has none for people. */
export function failureText(error: unknown, otherwise = 'Не получилось. Попробуйте ещё раз.'): string {
  return error instanceof Error && isSaidToPeople(error) ? error.message : otherwise;
}

const CODE = /^[a-z\d]+(?:[_:-][a-z\d]+)+$/i;
const ENGINE_FAILURE = /^(?:Type|Range|Reference|Syntax)Error$/;

/**
 * Codes aren't, nor what the device says in English. A lost connection, a full device and what holds up a secure chat are put
 * into words by `t`.
 */
function isSaidToPeople(error: Error): boolean {
  const { name, message } = error;
  if (readableFailure(message) !== message) return true;
  // What comes of a browser or a native module has a code. It may quote Russian: a file's name, or a damaged record.
  const isForeign = 'code' in error || ENGINE_FAILURE.test(name);
  return message !== '' && !CODE.test(message) && (!isForeign || /^[«а-яё]/i.test(message));
}
