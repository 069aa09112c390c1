/** How far an own message has come, in this order. */
export const MESSAGE_STATUSES = ['pending', 'queued', 'sent', 'delivered'] as const;
export type MessageStatus = (typeof MESSAGE_STATUSES)[number];
