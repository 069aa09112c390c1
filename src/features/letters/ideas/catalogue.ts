import { isHex, isOneOf, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { locale } from '@/core/i18n/language';
import { TEXT_LIMIT, TITLE_LIMIT } from '@/model/letters/social-letter';
import type { ServerClient } from '@/net/api/client/server-client';
import { safeWebUrl } from '@/screens/message/links/safe-web-url';
import type { EnvelopeMode } from '../looks/look-list';

/** The Russian catalogue has promo codes and cities, the European one countries, languages and currencies. */
export type IdeaModel = 'ru' | 'eea';

const ideaThemes = ['ink', 'peach', 'forest', 'lilac'] as const;
const ideaMotifs = ['gift', 'heart', 'journey', 'letter', 'spark'] as const;

export type IdeaTheme = (typeof ideaThemes)[number];
export type IdeaMotif = (typeof ideaMotifs)[number];

/** Something to put into a letter: a thought, or what a partner offers. */
export type PartnerIdea = {
  id: string;
  title: string;
  text: string;
  partner: string;
  /** Of the partner's site. */
  url: string;
  category: string;
  /** A few words about it. */
  ribbon: string;
  /** The address of a picture. Without one the motif stands for it. */
  image: string;
  theme: IdeaTheme;
  motif: IdeaMotif;
  active: boolean;
  featured: boolean;
  rank: number;
  startsAt: number | null;
  endsAt: number | null;
  /** What it costs. */
  amount: number | null;
  regions: readonly string[];
  cities: readonly string[];
  promoCode: string;
  countries: readonly string[];
  languages: readonly string[];
  currency: string;
};

/** What the administrators have set; without a member it is off. */
export type IdeaSettings = {
  /** People see the ideas. */
  enabled?: boolean;
  title?: string;
  intro?: string;
  /** Two columns where there is room: "grid". */
  layout?: string;
  theme?: IdeaTheme;
  allowLinks?: boolean;
  confirmLinks?: boolean;
  showPartner?: boolean;
  showPromo?: boolean;
  regionalFilters?: boolean;
  countryFilters?: boolean;
  languageFilters?: boolean;
};

export type IdeaCatalog = { items: readonly PartnerIdea[]; settings: IdeaSettings; model: IdeaModel };

export function newIdea(model: IdeaModel, id: string): PartnerIdea {
  return {
    id,
    title: '',
    text: '',
    partner: '',
    url: '',
    category: '',
    ribbon: '',
    image: '',
    theme: model === 'ru' ? 'peach' : 'ink',
    motif: 'gift',
    active: true,
    featured: false,
    rank: 0,
    startsAt: null,
    endsAt: null,
    amount: null,
    regions: [],
    cities: [],
    promoCode: '',
    countries: [],
    languages: [],
    currency: 'EUR',
  };
}

/** Reads a catalogue as the server has it. Members that only a later version knows stay in it. */
export function parseIdeaCatalog(value: unknown): IdeaCatalog {
  if (!isRecord(value) || !Array.isArray(value.items) || !isRecord(value.settings)) {
    throw wrongReply();
  }
  const model = value.model === 'ru' ? 'ru' : 'eea';
  return {
    ...value,
    model,
    settings: value.settings,
    items: value.items.flatMap(item => parseIdea(item, model) ?? []),
  };
}

function parseIdea(value: unknown, model: IdeaModel): PartnerIdea | undefined {
  if (!isRecord(value) || !isHex(value.id, 32)) return undefined;
  const blank = newIdea(model, value.id);
  const fits = (member: unknown, usual: unknown) =>
    usual === null
      ? member === null || typeof member === 'number'
      : Array.isArray(usual)
        ? Array.isArray(member) && member.every(each => typeof each === 'string')
        : typeof member === typeof usual;
  const known = Object.entries(blank).filter(([name, usual]) => fits(value[name], usual));
  const idea: PartnerIdea = { ...value, ...blank, ...Object.fromEntries(known.map(([name]) => [name, value[name]])) };
  return {
    ...idea,
    theme: isOneOf(idea.theme, ideaThemes) ? idea.theme : blank.theme,
    motif: isOneOf(idea.motif, ideaMotifs) ? idea.motif : blank.motif,
  };
}

export async function loadIdeas(api: ServerClient, kind: EnvelopeMode): Promise<IdeaCatalog> {
  return parseIdeaCatalog(await api.envelopeIdeas(kind));
}

/** Asks what an idea offers now, and makes the words of a letter of it. */
export async function loadOffer(
  api: ServerClient,
  kind: EnvelopeMode,
  id: string,
): Promise<{ title: string; text: string }> {
  const offer = await api.envelopeIdea(kind, id);
  const idea = parseIdea(offer, 'eea');
  const kinds = isRecord(offer) && Array.isArray(offer.kinds) ? offer.kinds : [];
  if (!idea || !kinds.includes(kind)) throw new Error('Предложение недоступно.');
  return offerEnvelope(idea);
}

export const BAD_LINK = 'Неверная ссылка предложения.';

export function offerEnvelope({ active, title, text, partner, promoCode, url }: PartnerIdea) {
  if (!active || !title.trim() || title.length > TITLE_LIMIT || !text.trim())
    throw new Error('Предложение недоступно.');
  if (url && !partnerLink(url)) throw new Error(BAD_LINK);
  const words = [text, partner, promoCode, url].filter(Boolean).join('\n\n');
  if (words.length > TEXT_LIMIT) throw new Error('Предложение слишком длинное для конверта.');
  return { title, text: words };
}

/** The address of a partner's site, if it is safe to open. */
export function partnerLink(url: string): string | undefined {
  const safe = safeWebUrl(url);
  return safe?.startsWith('https:') ? safe : undefined;
}

/** In the user's language; nothing for what has no price. */
export function offerPrice({ amount, currency }: PartnerIdea, model: IdeaModel): string {
  if (amount === null) return '';
  const money = { style: 'currency', currency: model === 'ru' ? 'RUB' : currency || 'EUR', maximumFractionDigits: 2 };
  try {
    return new Intl.NumberFormat(locale(), money as Intl.NumberFormatOptions).format(amount);
  } catch {
    // No such currency.
    return `${amount} ${currency}`;
  }
}
