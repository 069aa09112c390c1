import type { UnknownRecord } from '@/basics/record-checks';
import type { Server } from '../ground/server';

/** An idea ready to be sent, and from when to when people see it. */
type PublishedIdea = {
  readonly id: unknown;
  readonly startsAt: number;
  readonly endsAt: number;
  readonly json: Buffer;
};

type PublishedList = {
  readonly revision: number;
  readonly settings: UnknownRecord;
  readonly ideas: readonly PublishedIdea[];
};

const NOTHING: PublishedList = { revision: 0, settings: {}, ideas: [] };

/**
 * Gives what people see now of the list of a kind, the highlighted ideas first. All their pictures are in it, and everybody
 * asks for it: so it is read once after it was published, and not at each request.
 */
export function publishedIdeas({ sql, now }: Server): (kind: string) => Omit<PublishedList, 'revision'> {
  const lists = new Map<string, PublishedList>();
  const findRevision = 'SELECT published_revision AS revision FROM idea_lists WHERE kind = ? AND published IS NOT NULL';
  const listOf = (kind: string): PublishedList => {
    const row = sql<{ revision: number }>(findRevision).get(kind);
    if (!row) return NOTHING;
    const known = lists.get(kind);
    if (known?.revision === row.revision) return known;
    const { published } = sql<{ published: string }>('SELECT published FROM idea_lists WHERE kind = ?').get(kind)!;
    const list = readList(kind, published);
    lists.set(kind, list);
    return list;
  };
  return kind => {
    const { settings, ideas } = listOf(kind);
    const time = now();
    return { settings, ideas: ideas.filter(({ startsAt, endsAt }) => startsAt <= time && time < endsAt) };
  };
}

function readList(kind: string, published: string): PublishedList {
  const { revision, settings, items } = JSON.parse(published) as {
    revision: number;
    settings: UnknownRecord;
    items: UnknownRecord[];
  };
  const shown = items
    .filter(({ active }) => active && settings.enabled)
    .sort((one, other) => Number(!!other.featured) - Number(!!one.featured) || Number(one.rank) - Number(other.rank));
  return {
    revision,
    settings,
    ideas: shown.map(idea => ({
      id: idea.id,
      startsAt: Number(idea.startsAt ?? 0),
      endsAt: Number(idea.endsAt ?? Infinity),
      json: Buffer.from(JSON.stringify({ ...idea, kinds: [kind], revision })),
    })),
  };
}
