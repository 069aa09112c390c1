import { createContext, useContext } from 'react';
import { createKeptRecord, usePart, type WatchedRecord } from '@/basics/use-part';
import type { Messenger } from '@/chat/personal/messenger/messenger';

/** What screens have of the app around them. It is replaced with every change; its functions stay the same. */
export type MessengerContext = {
  /** The personal chats of the open profile, once they are known. */
  readonly hub: Messenger | undefined;
  /** Rises with every change of the hub. */
  readonly revision: number;
  /** Whether the full view of a call hides the chats. */
  readonly chatCovered: boolean;
  /** Whose call is shown by what two people do together, and not by the view of calls. */
  readonly togetherCallPeer: string | undefined;
  /** The contact whose chat is to be opened. */
  readonly navigate: string | undefined;
  readonly open: (publicKey: string | undefined) => void;
  /** Brings back the view of a call that was made small. */
  readonly showCall: () => void;
};

export type MessengerSource = WatchedRecord<MessengerContext> & {
  /** Tells the screens what is new; without anything, that the hub has changed. */
  change(news?: Partial<MessengerContext>): void;
};

const nothing = () => {};

export function createMessengerSource(first: Partial<MessengerContext> = {}): MessengerSource {
  const { current, watch, put, notify } = createKeptRecord<MessengerContext>({
    hub: undefined,
    revision: 0,
    chatCovered: false,
    togetherCallPeer: undefined,
    navigate: undefined,
    open: navigate => change({ navigate }),
    showCall: nothing,
    ...first,
  });
  function change(news: Partial<MessengerContext> = {}): void {
    put({ ...current(), ...news, revision: current().revision + 1 });
    notify();
  }
  return { current, watch, change };
}

const Source = createContext<MessengerSource>({ ...createMessengerSource({ open: nothing }), change: nothing });

/** Gives what is below it a messenger of its own. */
export const MessengerProvider = Source.Provider;

export function useMessengerSource(): MessengerSource {
  return useContext(Source);
}

/**
 * Everything of the app around the screen, which is drawn again with every change of the hub: when anybody comes online,
 * too. With `select` it is drawn only when what that reads has changed.
 */
export function useMessenger(): MessengerContext;
export function useMessenger<Part>(select: (messenger: MessengerContext) => Part): Part;
export function useMessenger(select: (messenger: MessengerContext) => unknown = messenger => messenger): unknown {
  return usePart(useContext(Source), select);
}

/**
 * A part of the hub; the screen is drawn again only when that part has changed. `select` gives one value, or several in a
 * record: `useHub(hub => ({ server: hub?.server, presence: hub?.presence.get(peer) }))`. A map that the hub changes in
 * place, such as `dialogs`, always counts as the same: read from it what is to be drawn.
 */
export function useHub<Part>(select: (hub: Messenger | undefined) => Part): Part {
  return useMessenger(({ hub }) => select(hub));
}

/** While people talk, nothing else is heard. */
export function useCallBusy(): boolean {
  return useHub(hub => !!hub?.calls.isCalling);
}
