import type { SecureFailure } from '@/model/messages/message-records';

/** A message of a secure chat, opened. Own ones come back too, those of other own devices among them. */
export type SecureReceivedMessage = {
  id: string;
  room: string;
  /** The account, and which of its devices. */
  sender: string;
  senderDevice: string;
  own: boolean;
  /** Own messages: the relay has taken it. */
  published: boolean;
  payload: { type: string; time: number; data: { readonly [member: string]: unknown } };
};

export type SecureDeliveryFailure = {
  room: string;
  id: string;
  queueId: string;
  device: string;
  reason: SecureFailure;
};

/** Of an invitation that has expired no chat is told: its message can still be sent. */
export type SecureUndelivered = Omit<SecureDeliveryFailure, 'reason'> & {
  reason: SecureDeliveryFailure['reason'] | 'unpublished-expired';
};

/** What a chat takes from the secure protocol. `guard` fails once the delivery may no longer go on. */
export type SecureChatEndpoint = {
  /** The message comes again until this succeeds, or fails with `SecureChatRejectedError`. */
  receive(message: SecureReceivedMessage): Promise<void>;
  /** Takes in what was sent in the ordinary way: the chat becomes secure, and it couldn't come in afterwards. */
  takeOrdinary?(): Promise<void>;
  published?(messageId: string, sequence: number, guard: () => void): Promise<void>;
  failed?(failure: SecureDeliveryFailure, guard: () => void): Promise<void>;
};

/** The fault lies in the message: it is set aside, and those behind it go on. */
export class SecureChatRejectedError extends Error {
  override name = 'SecureChatRejectedError';

  constructor(message = 'Получено неподдерживаемое защищённое сообщение.') {
    super(message);
  }
}
