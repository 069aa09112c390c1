import type { ComponentType, RefObject } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { EnvelopeMode } from '../looks/look-list';
import { SupportMailbox } from '../mailbox/support/support-mailbox';
import { TogetherMailbox } from '../mailbox/together/together-mailbox';

export type MailboxProps = {
  /** Stays the same for the life of the mailbox. */
  hub: Messenger;
  /** Leaves the mailbox. */
  onBack: () => void;
  /** The letter to begin with, by its `socialLetterRef`. */
  initialLetter?: string | undefined;
  /** Gets what the device's “back” does in the mailbox. */
  backRef: RefObject<(() => void) | null>;
};

export const mailboxes: { readonly [mode in EnvelopeMode]: ComponentType<MailboxProps> } = {
  support: SupportMailbox,
  together: TogetherMailbox,
};
