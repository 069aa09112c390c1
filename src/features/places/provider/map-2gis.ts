import { parseJsonRecord } from '@/basics/json';
import type { UnknownRecord } from '@/basics/record-checks';
import type { Place } from '@/model/messages/place-text';
import { MAP_SITES } from '@/net/deployment';

/** "ready": the page listens. "map-ready": the map can be seen. "error": the page has given up. */
type MapFrameEvent = 'ready' | 'map-ready' | 'error';

const LONGEST_EVENT = 1024;
const LONGEST_LINK = 4096;
const LONGEST_ADDRESS = 2048;

/** What the page is to show, as it is told. */
export function map2gisState({ latitude, longitude, accuracy }: Place, traffic: boolean, recenter = false): string {
  const point = { latitude, longitude, accuracy };
  return JSON.stringify({ v: 1, type: 'state', point, traffic, ...(recenter && { recenter }) });
}

export function map2gisFrameEvent(text: string): MapFrameEvent | null {
  const said = read(text, LONGEST_EVENT);
  if (!said || (said.provider !== undefined && said.provider !== '2gis')) return null;
  if (said.type === 'ready') return said.phase === 'map' ? 'map-ready' : 'ready';
  return said.type === 'error' || said.type === 'map-ready' ? said.type : null;
}

/** The page of its makers that somebody wants to see. It may lead to no other. */
export function map2gisAttributionLink(text: string): string | null {
  const said = read(text, LONGEST_LINK);
  if (said?.type !== 'open-link' || typeof said.url !== 'string' || said.url.length > LONGEST_ADDRESS) return null;
  if (!URL.canParse(said.url)) return null;
  const { href, protocol, username, password, port, hostname } = new URL(said.url);
  const isTheirs = Object.values(MAP_SITES['2gis']).includes(hostname);
  return isTheirs && protocol === 'https:' && !username && !password && !port ? href : null;
}

function read(text: string, longest: number): UnknownRecord | undefined {
  const said = text.length > longest ? undefined : parseJsonRecord(text);
  return said?.v === 1 ? said : undefined;
}
