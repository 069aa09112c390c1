/*
 * Takes sealed envelopes from one person and holds them for another. A post is checked against the
 * pair, then goes to the recipient's inbox, or to the unwanted ones when the recipient has blocked
 * the sender; both ways give the same answer. The recipient reads the inbox and acknowledges by
 * sender and id. The hooks at the end drop envelopes when a message is revoked, or a pair, person
 * or device is cleared.
 */
import { isOneOf } from '@/basics/record-checks';
import { deleteSome } from '../ground/clearing';
import { invalid, readBox, readId, readKey, readList, readQueryInteger, readRecord } from '../ground/fields';
import { type Area, forPeople, OK } from '../ground/server';
import {
  acknowledgeEnvelope,
  dropDevice,
  dropEnvelopesBetween,
  dropLateEnvelope,
  dropUnwanted,
  giveUpSilentDevice,
  inboxTables,
  LONGEST_CIPHERTEXT,
  postEnvelope,
  withdrawEnvelope,
} from '../records/inbox';
import { readInbox } from '../records/inbox-reply';
import { hasBlocked, requirePair } from '../records/pairs';
import { countTraffic } from '../records/traffic';

/**
 * Checked on arrival but not passed on with the envelope; only 'text' makes a difference, for the
 * traffic count.
 */
const CONTENT_TYPES = ['text', 'attachment', 'voice', 'profile'];

/** Apps name the device, so that a person's others get the same. */
const readDevice = (value: unknown) => (value === undefined ? undefined : readId(value));

/** Sealed messages and call signals between two contacts. */
export const envelopes: Area = {
  tables: inboxTables,
  expiring: ['envelopes'],
  holdings: [
    { table: 'envelopes', owner: row => `${row}.sender`, bytes: row => `coalesce(length(${row}.ciphertext), 0)` },
  ],
  open: server => ({
    routes: {
      'POST /api/envelope': forPeople(({ body }, caller) => {
        const recipient = readKey(body.recipient);
        const { kind } = body;
        if ((kind !== 'message' && kind !== 'signal') || !isOneOf(body.contentType, CONTENT_TYPES)) throw invalid();
        const post = {
          recipient,
          sender: caller.key,
          id: readId(body.id),
          kind,
          box: readBox(body, LONGEST_CIPHERTEXT),
          isCallLog: body.callLog === true,
        } as const;
        // Comes before both ways of handling the post, so a refusal here leaves nothing stored.
        requirePair(server, caller.key, recipient, body.pairEpoch);
        // The sender isn't told of the block.
        if (hasBlocked(server, recipient, caller.key)) dropUnwanted(server, recipient, caller.key, post.id);
        else postEnvelope(server, post);
        if (kind === 'message' && body.contentType === 'text') countTraffic(server, 'text', post.box.ciphertext.length);
        return OK;
      }),

      'GET /api/inbox': forPeople(({ query }, caller) => {
        // A missing device is null in the query, and readDevice lets only undefined pass. Sender
        // and room are left out altogether when they weren't asked for.
        const wish = {
          installation: readDevice(query.get('device') ?? undefined),
          ...(query.has('sender') && { sender: readKey(query.get('sender')) }),
          ...(query.has('room') && { room: readQueryInteger(query.get('room'), 2 ** 31) }),
          isNewestFirst: query.get('order') === 'newest',
        };
        return { items: readInbox(server, caller.key, wish) };
      }),

      'POST /api/ack': forPeople(({ body }, caller) => {
        // The whole list is read before the first acknowledgement, so one malformed item doesn't
        // leave the list half done.
        const items = readList(body.items, 1, 100, item => {
          const { sender, id } = readRecord(item);
          return { sender: readKey(sender), id: readId(id) };
        });
        const installation = readDevice(body.device);
        for (const { sender, id } of items) {
          // What is dropped unread because its sender was blocked comes to no other device either.
          const isForAll = hasBlocked(server, caller.key, sender);
          // Undefined stands for no particular device: for a blocked sender, and also when the app
          // named none.
          acknowledgeEnvelope(server, caller.key, sender, id, isForAll ? undefined : installation);
        }
        return OK;
      }),

      // Nobody is woken from outside, so there is nothing to call off.
      'POST /api/push/cancel': forPeople(({ body }) => {
        readId(body.id);
        return OK;
      }),

      'POST /api/personal/revoke': forPeople(({ body }, caller) => {
        // The caller is passed as the sender, so people can withdraw only what they sent
        // themselves.
        withdrawEnvelope(server, readKey(body.peer), caller.key, readId(body.id));
        return OK;
      }),
    },
    after: {
      revoked: (sender, id) => dropLateEnvelope(server, sender, id),
    },
    clear: {
      pair: (one, other) => dropEnvelopesBetween(server, one, other),
      person: key => deleteSome(server, 'envelopes WHERE recipient = ?', key),
      device: device => dropDevice(server, device),
    },
    upkeep: () => giveUpSilentDevice(server),
  }),
};
