type Submit = (
  read: () => string | undefined | Promise<string | undefined>,
  /** May call `release` before it has finished, so that the next text can go. */
  send: (text: string, release: () => void) => unknown,
) => Promise<void>;

/** Lets one text at a time out of a composer: a second tap does nothing, and neither does a text of blanks. */
export function createComposerSubmission(): Submit {
  let holder: object | undefined;
  return async (read, send) => {
    if (holder) return;
    const own = {};
    holder = own;
    // A late release must not open the gate of the next submission.
    const release = () => {
      if (holder === own) holder = undefined;
    };
    try {
      const text = await read();
      if (text?.trim()) await send(text, release);
    } finally {
      release();
    }
  };
}
