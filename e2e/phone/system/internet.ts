import { Agent, type ClientRequest, type IncomingMessage, request } from 'node:http';
import { createBrotliDecompress, createGunzip } from 'node:zlib';

/** What a phone meets outside: the product's own addresses lead to the server of the test. */
export class Internet {
  isConnected = true;
  private readonly agent = new Agent({ keepAlive: true });

  constructor(private readonly addresses: Readonly<Record<string, string>>) {}

  /** Where an address of the app really leads. */
  resolve(address: string): URL {
    const url = new URL(address);
    const origin = url.origin === 'null' ? `${url.protocol}//${url.host}` : url.origin;
    const target = this.addresses[origin.replace(/^ws/, 'http')];
    if (!this.isConnected || !target) throw new Error(`Unable to resolve host "${url.hostname}"`);
    const found = new URL(url.pathname + url.search, target);
    if (url.protocol.startsWith('ws')) found.protocol = 'ws:';
    return found;
  }

  request(
    address: string,
    { method, headers, body }: { method: string; headers: [string, string][]; body?: Uint8Array | null },
    answer: (response: IncomingMessage) => void,
  ): ClientRequest {
    const all: Record<string, string> = {
      // The server names its relay by the address under which it is asked; the product's has one of its own.
      host: new URL(address).pathname === '/api/turn' ? 'turn.rivu.example' : new URL(address).host,
      'accept-encoding': 'br, gzip',
      'user-agent': 'okhttp/4.12.0',
    };
    for (const [name, value] of headers) all[name.toLowerCase()] = value;
    if (body || /^(POST|PUT|PATCH)$/.test(method)) all['content-length'] = String(body?.length ?? 0);
    const sent = request(this.resolve(address), { method, headers: all, agent: this.agent }, answer);
    sent.end(body ?? undefined);
    return sent;
  }
}

/** A reply as the app sees it: unpacked, and without what spoke of the packing. */
export function unpacked(response: IncomingMessage) {
  const packing = response.headers['content-encoding'];
  const unpack = packing === 'br' ? createBrotliDecompress() : packing === 'gzip' ? createGunzip() : undefined;
  const headers: [string, string][] = [];
  for (let at = 0; at < response.rawHeaders.length; at += 2) {
    const name = response.rawHeaders[at]!;
    if (!unpack || !/^content-(encoding|length)$/i.test(name)) headers.push([name, response.rawHeaders[at + 1]!]);
  }
  if (unpack) response.on('error', error => unpack.destroy(error));
  return { headers, body: unpack ? response.pipe(unpack) : response };
}
