import { createContext, useContext } from 'react';
import type { ServerState } from '@/chat/presence-labels';
import type { Contact } from '@/model/contacts/contact-record';

/** The one messenger of the open profile, as the shell and its screens need it. */
export type MessengerHub = {
  readonly publicKey: string;
  readonly server: ServerState;
  /** The contact whose call is live. */
  readonly active?: string | null;
  readonly dialogs: ReadonlyMap<string, { contact: Contact }>;
  updateContactSound(publicKey: string, sound: boolean): void;
  deleteContact(contact: Contact): Promise<void>;
};

export type MessengerContext = {
  hub: MessengerHub | null;
  /** Rises with every change of the hub: whoever takes this context is drawn again. */
  revision: number;
  /** Whether the full view of a call hides the chats. */
  chatCovered: boolean;
  /** Whose call is shown by what two people do together, and not by the view of calls. */
  togetherCallPeer: string | null;
  setEnabled: (on: boolean) => void;
  /** The contact whose chat is to be opened. */
  navigate: string | null;
  open: (publicKey: string | null) => void;
  /** Brings back the view of a call that was made small. */
  showCall: () => void;
};

const nothing = () => {};

export const Messenger = createContext<MessengerContext>({
  hub: null,
  revision: 0,
  chatCovered: false,
  togetherCallPeer: null,
  setEnabled: nothing,
  navigate: null,
  open: nothing,
  showCall: nothing,
});

export function useMessenger(): MessengerContext {
  return useContext(Messenger);
}
