import { Resolver } from 'node:dns';
import * as http from 'node:http';
import * as https from 'node:https';
import type { LookupFunction } from 'node:net';
import { addAbortSignal, pipeline, type Readable } from 'node:stream';
import { createGunzip } from 'node:zlib';
import { RequestFilteringHttpAgent, RequestFilteringHttpsAgent } from 'request-filtering-agent';

/** A short link leads over a few others. */
const MOST_REDIRECTS = 5;
/** Some shops and papers send more than the 16 KB that Node takes. */
const LONGEST_HEADERS = 65_536;

/**
 * They tell what asks, and not for whom: neither a language, nor the messenger in which the address was sent. Some sites tell
 * only a "bot" what a page shows.
 */
const HEADERS = {
  'User-Agent': 'Mozilla/5.0 (compatible; LinkPreviewBot/1.0)',
  'Accept-Encoding': 'gzip',
};

/** Pages of others, as everybody sees them. */
export type Web = {
  /** Fails where nothing stands. Whoever gets an answer reads its body, or ends it. `accept` says which types are wanted. */
  open(address: string | URL, accept: string, signal: AbortSignal): Promise<WebAnswer>;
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
 * one that belongs to a name, and where a redirect leads. IPv6 is left out: there, each device of a home has a public address.
 */
export function openWeb({ lookup = askNameServers, address: nearby, port: nearbyPort }: Nearby = {}): Web {
  const limits = { lookup, family: 4, allowIPAddressList: nearby === undefined ? [] : [nearby] };
  const ways = new Map([
    ['http:', { get: http.get, agent: new RequestFilteringHttpAgent(limits) }],
    ['https:', { get: https.get, agent: new RequestFilteringHttpsAgent(limits) }],
  ]);

  function ask(address: URL, accept: string, signal: AbortSignal): Promise<http.IncomingMessage> {
    const way = ways.get(address.protocol);
    const isUsualPort = address.port === '' || Number(address.port) === nearbyPort;
    const isPublic = isUsualPort && !address.username && !address.password && !address.hostname.startsWith('[');
    if (!way || !isPublic) throw new Error('It is no public page.');
    const headers = { ...HEADERS, Accept: accept };
    const options = { agent: way.agent, signal, headers, maxHeaderSize: LONGEST_HEADERS };
    return new Promise((resolve, reject) => {
      const request = way.get(address, options, resolve).on('error', reject);
      // One that is asked to speak another protocol ends without an error.
      request.on('close', () => reject(new Error('Nothing was answered.')));
    });
  }

  return {
    async open(start, accept, signal) {
      let address = new URL(start);
      for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
        const answer = await ask(address, accept, signal);
        const { statusCode = 0, headers } = answer;
        if (statusCode === 200) {
          const isPacked = headers['content-encoding'] === 'gzip';
          const body = isPacked ? pipeline(answer, createGunzip(), () => {}) : answer;
          // What came without its length would seem whole when the time is up.
          return { address, type: headers['content-type'] ?? '', body: addAbortSignal(signal, body) };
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
  servers.resolve4(name, (error, addresses) => give(error, addresses?.[0] ?? '', 4));
};
