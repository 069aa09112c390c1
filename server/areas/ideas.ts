/*
 * Keeps one list of ideas for each kind, with the draft and the published copy side by side in one
 * row. Saving replaces the draft and raises its revision; publishing copies the draft into
 * `published`, which is how a change reaches people. Both writes must name the current revision,
 * so an administrator can't overwrite what another has saved meanwhile. People get the whole list
 * as one reply put together from ready JSON pieces, or a single idea by its id.
 */
import { areDistinct, isOneOf, type UnknownRecord } from '@/basics/record-checks';
import { invalid, readInteger, readList, readRecord, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, LongReply, Reply, type Server } from '../ground/server';
import { forAdministrators, noteAction } from '../records/administrators';
import { publishedIdeas } from '../records/published-ideas';
import { changedMeanwhile } from '../records/server-settings';

const KINDS = ['together', 'support'] as const;
type Kind = (typeof KINDS)[number];

const MOST_IDEAS = 60;
/**
 * With 60 ideas the pictures come to at most 15,600,000 characters. `LONGEST_LIST` is 16,777,216,
 * which leaves about 1.18 million for texts, links and settings. Raise one of the three limits and
 * the others need another look.
 */
const LONGEST_PICTURE = 260_000;
/** All ideas with a picture each. */
const LONGEST_LIST = 16 * 2 ** 20;

type ListRow = {
  readonly revision: number;
  readonly settings: string;
  readonly items: string;
  readonly published_revision: number;
  readonly published_at: number | null;
};

/** What people could write a letter about: administrators prepare a list, and publish it. */
export const ideas: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS idea_lists (
      kind TEXT PRIMARY KEY,
      revision INTEGER NOT NULL,
      settings TEXT NOT NULL,
      items TEXT NOT NULL,
      published TEXT,
      published_revision INTEGER NOT NULL DEFAULT 0,
      published_at INTEGER
    ) STRICT;`,
  open(server) {
    const { sql } = server;
    const model = server.settings.region;
    const shownIdeas = publishedIdeas(server);
    return {
      routes: {
        'GET /api/admin/together/ideas': forAdministrators(server, ({ query }) => draftOf(server, readKind(query))),

        'POST /api/admin/together/ideas': forAdministrators(
          server,
          ({ body }, caller) => {
            const kind = readKind(body.kind);
            const { revision } = draftOf(server, kind);
            // A kind that was never saved has revision 0, so the first save sends 0 and stores 1.
            if (readInteger(body.revision, 0) !== revision) throw changedMeanwhile();
            const items = readList(body.items, 0, MOST_IDEAS, readIdea);
            // People fetch a single idea by its id, and the search stops at the first match: a
            // second idea with the same id could never be reached.
            if (!areDistinct(items.map(({ id }) => id))) throw invalid();
            // The published columns aren't named here, so people keep seeing the earlier
            // publication while the draft changes.
            sql(
              `INSERT INTO idea_lists (kind, revision, settings, items) VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE
               SET revision = excluded.revision, settings = excluded.settings, items = excluded.items`,
            ).run(kind, revision + 1, JSON.stringify(readRecord(body.settings)), JSON.stringify(items));
            noteAction(server, caller, 'envelope-ideas-save');
            return draftOf(server, kind);
          },
          { longestJson: LONGEST_LIST },
        ),

        'POST /api/admin/together/ideas/publish': forAdministrators(server, ({ body }, caller) => {
          const kind = readKind(body.kind);
          const { revision, settings, items } = draftOf(server, kind);
          // The lower bound is 1, which refuses revision 0: a list has to be saved before it can
          // be published.
          if (readInteger(body.revision, 1) !== revision) throw changedMeanwhile();
          // Drafts may be saved with empty texts, so completeness is checked only now, and only
          // for active ideas. A title of nothing but spaces counts as empty.
          for (const { active, title, text } of items) {
            if (active && !(String(title).trim() && String(text).trim())) {
              throw new Refusal(400, 'Заполните название и текст каждой идеи, которую увидят пользователи.');
            }
          }
          // The snapshot carries its own revision, so it stays complete when the draft moves on.
          sql(
            'UPDATE idea_lists SET published = ?, published_revision = revision, published_at = ? WHERE kind = ?',
          ).run(JSON.stringify({ revision, settings, items }), server.now(), kind);
          noteAction(server, caller, 'envelope-ideas-publish');
          return draftOf(server, kind);
        }),

        'GET /api/together/ideas': forPeople(({ query }) => {
          const { settings, ideas } = shownIdeas(readKind(query));
          // The text ends in `"items":[]}`; cutting two characters leaves `"items":[`, ready for
          // the ideas. This works only while `items` is the last member and empty.
          const begin = JSON.stringify({ model, settings, items: [] }).slice(0, -2);
          // A comma goes before each idea but the first. Without ideas the pieces join to `[` and
          // `]}`, which is still valid JSON.
          const items = ideas.flatMap(({ json }, place) => (place > 0 ? [Buffer.from(','), json] : [json]));
          const chunks = [Buffer.from(begin), ...items, Buffer.from(']}')];
          // The length is given ahead of the content. The ends and commas are buffers too, so that
          // `length` counts bytes and not characters, which differ for Cyrillic text.
          return new LongReply(
            'application/json',
            chunks.reduce((sum, { length }) => sum + length, 0),
            chunks,
          );
        }),

        'GET /api/together/ideas/offer': forPeople(({ query }) => {
          const id = query.get('id');
          const idea = shownIdeas(readKind(query)).ideas.find(idea => idea.id === id);
          if (!idea) throw new Refusal(404, 'Предложение недоступно.');
          return new Reply(200, idea.json);
        }),
      },
    };
  },
};

/**
 * Takes either the whole query or a bare value from a body. A query without `kind` gives null and
 * is refused like an unknown kind.
 */
function readKind(value: unknown): Kind {
  const kind = value instanceof URLSearchParams ? value.get('kind') : value;
  if (!isOneOf(kind, KINDS)) throw invalid();
  return kind;
}

/**
 * Serves as the answer of the administrators' routes and as their source of the current revision.
 * A kind without a row looks like an empty list of revision 0, and `publishedAt` is left out until
 * something has been published.
 */
function draftOf({ sql, settings: { region } }: Server, kind: Kind) {
  const held = sql<ListRow>('SELECT * FROM idea_lists WHERE kind = ?').get(kind);
  return {
    kind,
    revision: held?.revision ?? 0,
    publishedRevision: held?.published_revision ?? 0,
    ...(held?.published_at && { publishedAt: held.published_at }),
    model: region,
    settings: JSON.parse(held?.settings ?? '{}') as UnknownRecord,
    items: JSON.parse(held?.items ?? '[]') as UnknownRecord[],
  };
}

/** Members that the server doesn't know stay in it. */
function readIdea(value: unknown): UnknownRecord {
  const idea = readRecord(value);
  if (!/^[0-9a-f]{32}$/.test(readText(idea.id, 32, 32))) throw invalid();
  // From here on `readText` is called for its checks alone; its result is dropped and the idea is
  // stored as it was sent.
  readText(idea.title, 0, 80);
  readText(idea.text, 0, 3000);
  const url = readText(idea.url ?? '', 0, 600);
  if (url !== '' && !isPartnerLink(url)) throw new Refusal(400, 'Неверная ссылка предложения.');
  const image = readText(idea.image ?? '', 0, LONGEST_PICTURE);
  if (image !== '' && !/^data:image\/jpeg;base64,[A-Za-z0-9+/]+={0,2}$/.test(image)) throw invalid();
  return idea;
}

/**
 * `canParse` comes first because `new URL` throws on malformed text. Links that carry a user name
 * or password are refused even over https.
 */
function isPartnerLink(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url?.protocol === 'https:' && !url.username && !url.password;
}
