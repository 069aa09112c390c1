import { throwIfAborted } from '@/basics/abort';
import { type Fetch, streamingFetch } from '@/platform/http';
import { RIVU_SERVICE_API_ORIGIN } from '../deployment';
import { REQUEST_ABORTED } from './control-read';

export const RIVU_SERVICE_IDENTITY_ACCEPT = 'application/vnd.rivu.server-identity+json';
export const SERVICE_IDENTITY_URL = `${RIVU_SERVICE_API_ORIGIN}/api/server/info`;

/**
 * The one request that may reach an origin before it has proved who it is. It lets nothing through that could tell that
 * origin anything: no token, no cookie, no body.
 */
export function createServiceIdentityFetch(fetch: Fetch): Fetch {
  return async (url, options = {}) => {
    const { method = 'GET', body, credentials, signal } = options;
    const headers = [...new Headers(options.headers)];
    const isPublic =
      url === SERVICE_IDENTITY_URL &&
      method === 'GET' &&
      (body === undefined || body === null) &&
      credentials === 'omit' &&
      headers.every(([name, value]) => name === 'accept' && value === RIVU_SERVICE_IDENTITY_ACCEPT);
    if (!isPublic || !signal) throw new TypeError('Invalid public service identity request');
    throwIfAborted(signal, REQUEST_ABORTED);
    return fetch(url, { ...options, method, redirect: 'error', credentials });
  };
}

export const fetchServiceIdentity: Fetch = createServiceIdentityFetch(streamingFetch);
