import { Resolver } from 'node:dns/promises';
import * as http from 'node:http';
import * as https from 'node:https';
import type { LookupFunction } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { createGunzip } from 'node:zlib';
import { RequestFilteringHttpAgent, RequestFilteringHttpsAgent } from 'request-filtering-agent';

/** A short link leads over a few others. */
const MOST_REDIRECTS = 5;

/** They tell what asks, and not for whom: neither a language, nor the messenger in which the address was sent. */
const HEADERS = {
  'User-Agent': 'Mozilla/5.0 (compatible; LinkPreview/1.0)',
  Accept: '*/*',
  'Accept-Encoding': 'gzip',
};

/** Pages of others, as everybody sees them. */
export type Web = {
  /** Fails where nothing stands. Whoever gets an answer reads its body, or ends it. */
  open(address: string | URL, signal: AbortSignal): Promise<WebAnswer>;
};

export type WebAnswer = {
  /** Where it was found, after all redirects. */
  readonly address: URL;
  /** The Content-Type as it was sent. */
  readonly type: string;
  /** Unpacked, and as long as the page likes. */
  readonly body: Readable;
};

/** What a test may reach besides. */
type Nearby = {
  readonly lookup?: LookupFunction;
  readonly address?: string;
  readonly port?: number;
};

/**
 * The web alone, never this machine or its network. The agents check every address to which they connect: one that was written,
 * one that belongs to a name, and where a redirect leads.
 */
export function openWeb({ lookup = askNameServers, address: nearby, port: nearbyPort }: Nearby = {}): Web {
  const limits = { lookup, autoSelectFamily: true, allowIPAddressList: nearby === undefined ? [] : [nearby] };
  const ways = new Map([
    ['http:', { get: http.get, agent: new RequestFilteringHttpAgent(limits) }],
    ['https:', { get: https.get, agent: new RequestFilteringHttpsAgent(limits) }],
  ]);

  function ask(address: URL, signal: AbortSignal): Promise<http.IncomingMessage> {
    const way = ways.get(address.protocol);
    const isUsualPort = address.port === '' || Number(address.port) === nearbyPort;
    if (!way || !isUsualPort || address.username !== '') throw new Error('It is no public page.');
    return new Promise((resolve, reject) => {
      way.get(address, { agent: way.agent, signal, headers: HEADERS }, resolve).on('error', reject);
    });
  }

  return {
    async open(start, signal) {
      let address = new URL(start);
      for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
        const answer = await ask(address, signal);
        const { statusCode = 0, headers } = answer;
        if (statusCode === 200) {
          const isPacked = headers['content-encoding'] === 'gzip';
          const body = isPacked ? pipeline(answer, createGunzip(), () => {}) : answer;
          return { address, type: headers['content-type'] ?? '', body };
        }
        answer.destroy();
        if (statusCode < 300 || statusCode > 399 || headers.location === undefined) break;
        // Some write Russian addresses as they are read, of which Node gives the single bytes.
        address = new URL(Buffer.from(headers.location, 'latin1').toString(), address);
      }
      throw new Error('Nothing stands there.');
    },
  };
}

/** Node's own `lookup` has two threads for all names: silent name servers would hold up the mail, too. */
const askNameServers: LookupFunction = (name, _options, give) => {
  const servers = new Resolver({ timeout: 1000, tries: 2 });
  const ask = async (family: 4 | 6) => {
    try {
      const addresses = await (family === 4 ? servers.resolve4(name) : servers.resolve6(name));
      return addresses.map(address => ({ address, family }));
    } catch {
      return [];
    }
  };
  void Promise.all([ask(4), ask(6)]).then(found => {
    const addresses = found.flat();
    give(addresses.length > 0 ? null : new Error('Nobody knows this name.'), addresses);
  });
};
