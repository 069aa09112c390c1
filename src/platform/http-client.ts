import { abortError } from '@/basics/abort';

/** The standard `fetch` with its address as text. Network failures are a TypeError "Network request failed" on every device. */
export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

/**
 * Makes a platform's `fetch` behave alike everywhere: an abort fails with an AbortError, and with `redirect: 'error'`
 * a reply that comes from another address than the one asked for is never handed over.
 */
export function createFetch(platformFetch: Fetch): Fetch {
  return async (url, options) => {
    const signal = options?.signal;
    const aborted = () => abortError('The operation was aborted.');
    if (signal?.aborted) throw aborted();
    let response: Response;
    try {
      response = await platformFetch(url, options);
    } catch (cause) {
      throw signal?.aborted ? aborted() : new TypeError('Network request failed', { cause });
    }
    if (options?.redirect === 'error' && wasRedirected(url, response)) {
      response.body?.cancel().catch(() => {});
      throw new TypeError('Network request failed', { cause: new Error('redirect refused') });
    }
    return signal ? withAbortedReads(response, signal, aborted) : response;
  };
}

function wasRedirected(asked: string, response: Response): boolean {
  if (response.redirected) return true;
  return response.url !== '' && withoutFragment(response.url) !== withoutFragment(asked);
}

function withoutFragment(address: string): string {
  const url = new URL(address, globalThis.location?.href);
  url.hash = '';
  return url.href;
}

// Some platforms fail a read that was cut off by an abort like any broken connection, others give back what they have.
function withAbortedReads(response: Response, signal: AbortSignal, aborted: () => Error): Response {
  for (const read of ['arrayBuffer', 'text', 'json'] as const) {
    const original = response[read].bind(response);
    replaceRead(response, read, async () => {
      const content = await original().catch((error: unknown) => {
        throw signal.aborted ? aborted() : error;
      });
      if (signal.aborted) throw aborted();
      return content;
    });
  }
  return response;
}

/**
 * For a platform that gives back the beginning of a reply whose connection broke: such a read fails, so that it is repeated.
 * It's known by its length, which a compressed reply hasn't.
 */
export function withWholeReads(platformFetch: Fetch): Fetch {
  return async (url, options) => {
    const headers = new Headers(options?.headers);
    headers.set('Accept-Encoding', 'identity');
    const response = await platformFetch(url, { ...options, headers });
    const announced = options?.method === 'HEAD' ? null : response.headers.get('Content-Length');
    if (announced === null || response.headers.has('Content-Encoding')) return response;
    const original = response.arrayBuffer.bind(response);
    const read = async () => {
      const content = await original();
      if (content.byteLength >= Number(announced)) return content;
      throw new TypeError('Network request failed', { cause: new Error('the reply was cut') });
    };
    const text = async () => new TextDecoder().decode(await read());
    replaceRead(response, 'arrayBuffer', read);
    replaceRead(response, 'text', text);
    replaceRead(response, 'json', async () => JSON.parse(await text()));
    return response;
  };
}

function replaceRead(response: Response, name: 'arrayBuffer' | 'text' | 'json', read: () => Promise<unknown>): void {
  Object.defineProperty(response, name, { configurable: true, value: read });
}
