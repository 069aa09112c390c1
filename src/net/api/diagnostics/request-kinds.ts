/*
 * Reduces the path, method and address of a request to one word each, taken from three fixed
 * lists. The union types are derived from these lists, so a new word belongs in the list first.
 * Whatever isn't recognised becomes `other` or `OTHER`, and text beyond the length limit isn't
 * examined.
 */
import { RIVU_DOMAIN_ORIGIN, RIVU_IP_ORIGIN } from '../../deployment';

export const ROUTE_CLASSES = [
  'group-directory',
  'group-inbox',
  'group-history',
  'group-send',
  'group-other',
  'profile',
  'inbox',
  'presence',
  'privacy',
  'privacy-snapshot',
  'privacy-blocks',
  'privacy-removals',
  'event-ticket',
  'secure',
  'ordinary-status',
  'media',
  'health',
  'account',
  'call',
  'other',
] as const;
export const METHOD_CLASSES = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OTHER'] as const;
export const ORIGIN_CLASSES = ['ip', 'domain', 'other'] as const;

export type RouteClass = (typeof ROUTE_CLASSES)[number];
export type MethodClass = (typeof METHOD_CLASSES)[number];
export type OriginClass = (typeof ORIGIN_CLASSES)[number];

/**
 * In characters; a text of exactly 8192 is still classified.
 */
const LONGEST_ADDRESS = 8192;

/** The first that fits. */
const ROUTES: readonly [RegExp, RouteClass][] = [
  [/^\/health$/, 'health'],
  [/^\/api\/events\/ticket$/, 'event-ticket'],
  [/^\/api\/blocks$/, 'privacy-blocks'],
  [/^\/api\/contacts\/removals$/, 'privacy-removals'],
  [/^\/api\/groups$/, 'group-directory'],
  [/^\/api\/groups\/(history\/)?inbox$/, 'group-inbox'],
  [/^\/api\/groups\/(history\/)?send$/, 'group-send'],
  [/^\/api\/inbox$/, 'inbox'],
  [/^\/api\/(media-v2|files|groups\/files|groups\/history\/files|stories\/files|stories\/v3\/files)(\/|$)/, 'media'],
  [/^\/api\/groups\/history/, 'group-history'],
  [/^\/api\/(contacts\/profiles$|(profile|profiles|accounts\/profile)(\/|$))/, 'profile'],
  [/^\/api\/(presence|heartbeat)/, 'presence'],
  [/^\/api\/(contacts\/|privacy)/, 'privacy'],
  [/^\/api\/secure-messaging\/v3\/migration\/ordinary-status$/, 'ordinary-status'],
  [/^\/api\/secure-messaging\//, 'secure'],
  [/^\/api\/groups\//, 'group-other'],
  [/^\/api\/(native\/)?calls(\/|$)/, 'call'],
  [/^\/api\/(accounts?(\/|$)|register$)/, 'account'],
];

/** What a request was about, without whom: ids and keys stand in paths too. */
export function classifyServerRequest(path: unknown): RouteClass {
  if (typeof path !== 'string' || path.length > LONGEST_ADDRESS) return 'other';
  // Compared whole, before the query is cut off. With any other query the same path counts as
  // `privacy-removals`.
  if (path === '/api/contacts/removals?include=blocks') return 'privacy-snapshot';
  const [route = ''] = path.split(/[?#]/);
  // Order decides: `/api/groups/history/inbox?room=1` loses its query and fits `group-inbox`
  // before the wider `group-history`. The patterns start at the path, so a full address gives
  // `other`.
  return ROUTES.find(([pattern]) => pattern.test(route))?.[1] ?? 'other';
}

/**
 * Case doesn't matter: `get` gives `GET`. A missing method becomes the text `UNDEFINED` and so
 * `OTHER`.
 */
export function classifyServerRequestMethod(method: unknown): MethodClass {
  const verb = String(method).toUpperCase();
  return METHOD_CLASSES.find(known => known === verb) ?? 'OTHER';
}

export function classifyServerRequestOrigin(url: unknown): OriginClass {
  if (typeof url !== 'string' || url.length > LONGEST_ADDRESS) return 'other';
  try {
    // Scheme, host and port must all match, while path and query are ignored. A relative address
    // makes `URL` throw and ends as `other`.
    const { origin } = new URL(url);
    if (origin === RIVU_IP_ORIGIN) return 'ip';
    return origin === RIVU_DOMAIN_ORIGIN ? 'domain' : 'other';
  } catch {
    return 'other';
  }
}
