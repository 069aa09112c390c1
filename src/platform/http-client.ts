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

// Some platforms fail a read that was cut off by an abort like any broken connection.
function withAbortedReads(response: Response, signal: AbortSignal, aborted: () => Error): Response {
  for (const read of ['arrayBuffer', 'text', 'json'] as const) {
    const original = response[read].bind(response);
    Object.defineProperty(response, read, {
      configurable: true,
      value: () =>
        original().catch((error: unknown) => {
          throw signal.aborted ? aborted() : error;
        }),
    });
  }
  return response;
}
