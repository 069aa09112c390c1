import { Refusal } from '../ground/refusal';
import type { Area } from '../ground/server';
import { forAdministrators } from '../records/administrators';

/** Messages to many people at once are switched off, here as in the app. */
export const adminBroadcasts: Area = {
  open(server) {
    const off = forAdministrators(server, () => {
      throw new Refusal(503, 'Рассылки временно недоступны.');
    });
    return { routes: { 'POST /api/admin/broadcast/preview': off, 'POST /api/admin/broadcast/send': off } };
  },
};
