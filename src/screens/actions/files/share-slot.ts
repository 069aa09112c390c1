import type { MessageShare } from '@/screens/actions/share/message-share';

export const CHAT_CLOSED = 'Диалог закрыт.';

type ShareSlot = {
  /** The share that is ready under this key or on its way, or a new one in place of the last. */
  prepare(key: string, make: () => Promise<MessageShare>): Promise<MessageShare>;
  /** Gives up what is held, also what is still on its way. */
  drop(): void;
};

/** Room for one share that is made before it is asked for. */
export function createShareSlot(): ShareSlot {
  let held: { key: string; share: Promise<MessageShare> } | undefined;

  function drop(): void {
    // What is still on its way finds its place taken.
    held?.share.then(
      share => share.dispose(),
      () => {},
    );
    held = undefined;
  }

  return {
    drop,
    prepare(key, make) {
      if (held?.key === key) return held.share;
      drop();
      const entry = {
        key,
        share: make().then(share => {
          if (held === entry) return share;
          share.dispose();
          throw new Error(CHAT_CLOSED);
        }),
      };
      held = entry;
      // A failed one is made anew when it is asked for again.
      entry.share.catch(() => {
        if (held === entry) held = undefined;
      });
      return entry.share;
    },
  };
}
