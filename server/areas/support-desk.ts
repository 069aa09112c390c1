/*
 * Connects people with a support account and gives administrators the means to read and answer
 * what they write. Requests come in through that account's inbox and are moved to a journal by
 * `takeRequests`, which therefore runs before the journal is listed, read or searched for
 * unanswered requests. A reply goes the other way: it is sealed, posted to the person's inbox and
 * then kept in the journal. Regular upkeep sends a letter when requests newer than the last one
 * told of are waiting.
 */
import { MESSAGE_TEXT_LIMIT } from '../../src/core/formats/message-limits';
import { invalid, readId, readInteger, readKey, readQueryInteger, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK } from '../ground/server';
import { forAdministrators } from '../records/administrators';
import { senderMailbox, supportLetter } from '../records/email-sender';
import { idTaken, postEnvelope, RETENTION_MS } from '../records/inbox';
import { isReachable } from '../records/pairs';
import { supportAccount } from '../records/support-account';
import {
  answerUnder,
  forgetRequest,
  keepAnswer,
  listTalks,
  newestUnanswered,
  readAttached,
  readTalk,
  supportJournalTables,
  takeRequests,
} from '../records/support-journal';

/**
 * The largest signed 32-bit integer. It bounds the numbers in a query and, when no `before` is
 * given, starts a thread at its newest entry.
 */
const HIGHEST_SEQ = 2 ** 31 - 1;
/** The mailbox may send a few hundred letters a day, and people need them for their codes. */
const BETWEEN_LETTERS_MS = 60 * 60_000;

/** People write to the support like to a contact, and administrators answer them. */
export const supportDesk: Area = {
  tables: supportJournalTables,
  expiring: ['support_messages'],
  holdings: [
    {
      table: 'support_messages',
      // These build SQL for a given row name. Only recordings count as stored bytes, and a message
      // without one counts as 0.
      owner: message => `${message}.person`,
      bytes: message => `coalesce(length(${message}.recording), 0)`,
    },
  ],
  open(server) {
    const support = supportAccount(server);
    // Without a card for this person the answer is an empty object, not an error.
    const contactOf = (person: string) => {
      const peer = support.card(person);
      return peer ? { peer } : {};
    };

    /** The newest request that a letter has told of. */
    let told = 0;
    // Like `told`, this lives in memory, so after a restart the first upkeep may send a letter at
    // once.
    let nextLetter = 0;

    return {
      /** Tells the mailbox that codes come from that somebody waits for an answer. */
      upkeep() {
        const mailbox = senderMailbox(server);
        if (!mailbox || server.now() < nextLetter) return;
        takeRequests(server, support);
        const newest = newestUnanswered(server);
        // With `told` at 5, a newest request of 5 sends nothing, while 7 sends one letter and
        // moves `told` to 7.
        if (newest <= told) return;
        // Both values are set before the letter is sent, so another upkeep meanwhile doesn't send
        // a second one. If sending fails, only `told` is reset, and the next try still waits for
        // the hour to pass.
        told = newest;
        nextLetter = server.now() + BETWEEN_LETTERS_MS;
        server.mail.send(mailbox, supportLetter(mailbox.email)).catch(() => {
          // The next one tells of it.
          told = 0;
        });
      },
      routes: {
        'GET /api/help/contact': forPeople((_request, { key }) => contactOf(key)),
        'POST /api/help/contact': forPeople((_request, { key }) => contactOf(key)),
        'POST /api/help/connect': forPeople((_request, { key }) => {
          support.connect(key);
          return contactOf(key);
        }),

        'GET /api/admin/help': forAdministrators(server, () => {
          takeRequests(server, support);
          const email = senderMailbox(server)?.email ?? '';
          return { email, retentionDays: RETENTION_MS / 86_400_000, items: listTalks(server) };
        }),

        'GET /api/admin/help/thread': forAdministrators(server, ({ query }) => {
          takeRequests(server, support);
          const before = query.get('before');
          const person = readKey(query.get('user'));
          return readTalk(server, person, before === null ? HIGHEST_SEQ : readQueryInteger(before, HIGHEST_SEQ));
        }),

        'GET /api/admin/help/file': forAdministrators(server, ({ query }) =>
          readAttached(server, support, readQueryInteger(query.get('entry'), HIGHEST_SEQ)),
        ),

        'POST /api/admin/help/reply': forAdministrators(server, ({ body }, { key: administrator }) => {
          const recipient = readKey(body.recipient);
          const id = readId(body.id);
          const text = readText(body.text, 1, MESSAGE_TEXT_LIMIT).trim();
          const through = body.through === undefined ? 0 : readInteger(body.through, 1);
          // Checked after trimming, since text made of spaces has a length but nothing to say.
          if (text === '') throw invalid();
          // A reply sent twice under one id is posted once. The trimmed text is compared, because
          // that is the form the journal keeps.
          const given = answerUnder(server, recipient, id);
          if (given === text) return OK;
          if (given !== undefined) throw idTaken();
          // Whoever has blocked the support seems to have left it: nobody is told of a block.
          if (!isReachable(server, support.key, recipient)) {
            throw new Refusal(409, 'Пользователь удалил чат со службой поддержки.');
          }
          // One time for both the sealed message and the journal entry, so they agree.
          const time = server.now();
          const box = support.seal(recipient, { id, type: 'text', time, data: { text } });
          postEnvelope(server, { recipient, sender: support.key, id, kind: 'message', box });
          // Kept only after posting: if that throws, no answer is on record, and a repeat isn't
          // taken for one already sent.
          keepAnswer(server, recipient, { id, time, text, administrator, through });
          return OK;
        }),
      },
      after: {
        // Concerns only messages that were sent to the support; the person who wrote one is the
        // `sender` here.
        withdrawn(recipient, sender, id) {
          if (recipient === support.key) forgetRequest(server, sender, id);
        },
      },
    };
  },
};
