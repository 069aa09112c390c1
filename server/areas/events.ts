import { TICKET_MS } from '../ground/event-stream';
import { type Area, forPeople } from '../ground/server';

/** Admission to the event stream: the token itself never travels in the address or headers of a WebSocket. */
export const events: Area = {
  open: server => ({
    routes: {
      'POST /api/events/ticket': forPeople((_request, caller) => ({
        protocol: 1,
        ticket: server.events.ticket(caller.key),
        expiresIn: TICKET_MS,
      })),
    },
  }),
};
