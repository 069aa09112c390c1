import type { CallState } from '@/calls/state/call-state';
import type { SessionDescription } from '@/model/calls/session-description';
import type { Contact } from '@/model/contacts/contact-record';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Conversation } from '../conversation/conversation';

/** What the hub holds for one contact. It stays the same object as long as its conversation lives. */
export type Dialog = {
  contact: Contact;
  readonly conversation: Conversation;
  messages: readonly ChatMessage[];
  status: string;
  call: CallState;
  /** The incoming call that waits for an answer. */
  offer?: SessionDescription | undefined;
  error: string;
  audioBlocked: boolean;
  unread: number;
  /** The history is loaded and the conversation connected. */
  initialized: boolean;
  /** When a call to this contact last failed to start. */
  failureTime?: number;
};
