/*
 * Answers a device's report of a full cache with a message from the support account, then holds
 * off for a day. A report passes the check for a block, the check for a repeat and the pause, in
 * that order, before anything is written. The pause is kept per person, so it covers all their
 * devices together.
 */
import type { Language } from '@/core/i18n/language';
import { readId } from '../ground/fields';
import { type Area, forPeople } from '../ground/server';
import { envelopeState, postEnvelope } from '../records/inbox';
import { hasBlocked } from '../records/pairs';
import { supportAccount } from '../records/support-account';

const DAY_MS = 86_400_000;

// untranslated: the support writes in the language of whoever reads it
const texts: ReadonlyMap<unknown, string> = new Map<Language, string>([
  [
    'ru',
    'Временные файлы приложения заняли почти всё место, которое для них отведено. Освободить его можно здесь: «Настройки → Безопасность и данные». Личные данные сохранятся.',
  ],
  [
    'en',
    'The app’s temporary files have nearly filled their space. You can make room under “Settings → Security and data”. Your personal data stays safe.',
  ],
  [
    'de',
    'Die temporären Dateien der App haben ihren Platz fast aufgebraucht. Unter „Einstellungen → Sicherheit und Daten“ kannst du aufräumen. Deine eigenen Daten bleiben da.',
  ],
  [
    'fr',
    'Les fichiers temporaires de l’application occupent presque toute la place prévue. Vous pouvez en libérer dans « Réglages → Sécurité et données ». Vos données personnelles restent intactes.',
  ],
  [
    'it',
    'I file temporanei dell’app hanno occupato quasi tutto il loro spazio. Puoi liberarlo in «Impostazioni → Sicurezza e dati». I tuoi dati personali restano al sicuro.',
  ],
]);

/** The support writes to people whose device has hardly any room left for temporary files. */
export const cacheWarnings: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS cache_warnings (
      person TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      time INTEGER NOT NULL
    ) STRICT;`,
  open(server) {
    const support = supportAccount(server);

    /** How long the last warning of a person holds them off another one. */
    const restOf = (person: string): number => {
      const last = server.sql<{ time: number }>('SELECT time FROM cache_warnings WHERE person = ?').get(person);
      // Six hours after a warning this gives 64,800,000 ms, the 18 hours left. After a full day it
      // is zero or negative, so the result has to be compared with 0.
      return last ? last.time + DAY_MS - server.now() : 0;
    };

    const warn = (recipient: string, id: string, language: unknown) => {
      const time = server.now();
      // The language comes straight from the request. Anything that isn't a key of the map, even a
      // missing value, gets the English text.
      const text = texts.get(language) ?? texts.get('en');
      const box = support.seal(recipient, { id, type: 'text', time, data: { text } });
      // The envelope carries the same id as the sealed message, which is what the search for a
      // repeat goes by.
      postEnvelope(server, { recipient, sender: support.key, id, kind: 'message', box });
      // The person is the primary key, so a new warning replaces the old time and the pause starts
      // again.
      server.sql('INSERT OR REPLACE INTO cache_warnings VALUES (?, ?)').run(recipient, time);
    };

    return {
      routes: {
        'GET /api/help/cache-warning': forPeople((_request, { key: owner }) => ({ owner, status: 'unavailable' })),
        'POST /api/help/cache-warning': forPeople(({ body }, { key: owner }) => {
          if (hasBlocked(server, owner, support.key)) return { owner, status: 'blocked', retryAfterMs: DAY_MS };
          // The message has the id of what it warns of: a report that comes again finds it.
          const messageId = readId(body.episodeId);
          // Looked up before the pause is applied: a report sent again after a second would
          // otherwise run into the cooldown that its own first copy started. It is answered as a
          // duplicate with the same message id instead.
          const isRepeated = envelopeState(server, owner, support.key, messageId) !== undefined;
          const retryAfterMs = restOf(owner);
          if (!isRepeated && retryAfterMs > 0) return { owner, status: 'cooldown', retryAfterMs };
          // Done for a repeat too, as that answer also carries the peer. It comes before the card
          // is read, which is taken to exist from then on.
          support.connect(owner);
          if (!isRepeated) warn(owner, messageId, body.language);
          const { publicKey, name, service, pairEpoch } = support.card(owner)!;
          const peer = { publicKey, name, service, pairEpoch };
          return { owner, status: isRepeated ? 'duplicate' : 'sent', peer, messageId };
        }),
      },
    };
  },
};
