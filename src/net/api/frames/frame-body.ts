type FrameLength = {
  /** What the reply says of itself. */
  readonly declared?: number | undefined;
  readonly longest: number;
  /** Gets the count of bytes so far. With it the reading ends with the last declared byte, not with the connection. */
  readonly progress?: ((bytes: number) => void) | undefined;
};

/**
 * The body of a reply in one buffer. Nothing when it is longer than allowed or not as long as declared: what is left of it
 * is then not read. Failures of the connection pass through.
 */
export async function readFrameBody(
  response: Response,
  { declared, longest, progress }: FrameLength,
): Promise<Uint8Array | undefined> {
  const most = declared ?? longest;
  if (!response.body) {
    const body = new Uint8Array(await response.arrayBuffer());
    return body.length === declared || (declared === undefined && body.length <= most) ? body : undefined;
  }
  const reader = response.body.getReader();
  const cancel = () => reader.cancel().catch(() => {});
  try {
    const frame = declared === undefined ? undefined : new Uint8Array(declared);
    const chunks: Uint8Array[] = [];
    let length = 0;
    while (!progress || length !== declared) {
      const { done, value } = await reader.read();
      if (done) return frame ? (length === declared ? frame : undefined) : joined(chunks, length);
      if (length + value.length > most) {
        void cancel();
        return undefined;
      }
      if (frame) frame.set(value, length);
      else chunks.push(value);
      length += value.length;
      progress?.(length);
    }
    void cancel();
    return frame;
  } finally {
    reader.releaseLock();
  }
}

function joined(chunks: readonly Uint8Array[], length: number): Uint8Array {
  const body = new Uint8Array(length);
  let at = 0;
  for (const chunk of chunks) {
    body.set(chunk, at);
    at += chunk.length;
  }
  return body;
}

/** For a reply that is refused unread: lets go of its connection, and gives back the error to throw. */
export function refuseBody(response: Response, error: Error): Error {
  response.body?.cancel().catch(() => {});
  return error;
}

/** Whether the bytes come as they are: the declared length is then theirs. */
export function isPlainBody({ headers }: Response): boolean {
  return (headers.get('content-encoding') ?? 'identity').toLowerCase() === 'identity';
}
