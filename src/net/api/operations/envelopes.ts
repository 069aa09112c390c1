import { isRecord } from '@/basics/record-checks';
import type { ServerClient } from '../client/server-client';

export const envelopeOperations = {
  async inbox(this: ServerClient, sender?: string): Promise<unknown[]> {
    const query = sender === undefined ? '' : `?sender=${encodeURIComponent(sender)}`;
    const reply = await this.request(`/api/inbox${query}`);
    if (!isRecord(reply) || !Array.isArray(reply.items) || reply.items.length > 100) {
      throw new Error('Неверный ответ сервера.');
    }
    return reply.items;
  },
};
