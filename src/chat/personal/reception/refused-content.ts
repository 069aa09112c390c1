/** The fault lies in what the peer sent: it will be no better when it comes again. */
export class RefusedContentError extends Error {
  override name = 'RefusedContentError';
}

/** For steps that can only fail because of what was sent. */
export function asContent<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (failure) {
    throw new RefusedContentError((failure as Error).message);
  }
}
