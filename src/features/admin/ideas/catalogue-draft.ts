import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { type IdeaCatalog, type PartnerIdea, parseIdeaCatalog } from '@/features/letters/ideas/catalogue';
import type { ServerClient } from '@/net/api/client/server-client';
import type { EnvelopeMode } from '../../letters/looks/look-list';
import { NativeAdminDraft } from '../form/draft-store';

/** The ideas for one kind of letters, as administrators prepare them. People see what was published last. */
export type CatalogueDraft = IdeaCatalog & {
  kind: EnvelopeMode;
  revision: number;
  publishedRevision: number;
  publishedAt?: number | string;
};

export const MOST_IDEAS = 60;

function parseCatalogueDraft(value: unknown, kind: EnvelopeMode): CatalogueDraft {
  // A server that doesn't name its model has the Russian one.
  const catalogue = parseIdeaCatalog(isRecord(value) ? { model: 'ru', ...value } : value);
  const { revision, publishedRevision, publishedAt } = catalogue as Partial<CatalogueDraft>;
  if (!isIntegerWithin(revision, 0) || !isIntegerWithin(publishedRevision, 0)) {
    throw wrongReply();
  }
  return { ...catalogue, kind, revision, publishedRevision, ...(publishedAt && { publishedAt }) };
}

export function openCatalogueDraft(client: ServerClient, kind: EnvelopeMode) {
  const parse = (value: unknown) => parseCatalogueDraft(value, kind);
  const store = new NativeAdminDraft<CatalogueDraft>(
    async () => parse(await client.adminEnvelopeIdeas(kind)),
    async draft => parse(await client.saveEnvelopeIdeas(draft)),
    'Черновик сохранён. Пользователям он пока не виден.',
  );
  return {
    store,
    publish: ({ revision }: CatalogueDraft) =>
      store.request(async () => parse(await client.publishEnvelopeIdeas(kind, revision)), 'Каталог опубликован.'),
  };
}

/** What people would see, whenever each idea is to begin and end. */
export function previewOf(draft: CatalogueDraft): IdeaCatalog {
  const isBefore = (one: PartnerIdea, other: PartnerIdea) =>
    Number(other.featured) - Number(one.featured) || one.rank - other.rank;
  return { ...draft, items: draft.items.filter(({ active }) => active).sort(isBefore) };
}
