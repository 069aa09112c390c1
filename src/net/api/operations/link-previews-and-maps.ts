import { followWithin } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import type { ServerClient } from '../client/server-client';
import {
  type Map2GisCapabilities,
  type MapYandexCapabilities,
  parseMap2GisCapabilities,
  parseMapYandexCapabilities,
} from '../records/map-capabilities';

const PREVIEW_TIMEOUT = 8500;

/** What the server fetches from elsewhere, so that no other site learns who asks. */
export const linkPreviewAndMapOperations = {
  /**
   * Nothing for a page that has no preview. Whoever waits for it sees the bare link, so it may not take long. What follows a
   * "#" stays here: browsers send it to no server, and it may be the key to what lies there.
   */
  async linkPreview(this: ServerClient, url: string, signal?: AbortSignal): Promise<unknown> {
    const { controller, close } = followWithin(PREVIEW_TIMEOUT, signal);
    try {
      const page = url.replace(/#.*/s, '');
      const reply = await this.request('/api/link-preview', { url: page }, { signal: controller.signal });
      return (isRecord(reply) && reply.preview) || null;
    } finally {
      close();
    }
  },

  async map2gisCapabilities(this: ServerClient, signal?: AbortSignal): Promise<Map2GisCapabilities | null> {
    return parseMap2GisCapabilities(await this.request('/api/maps/2gis', undefined, { signal }), this.origin);
  },

  async mapYandexCapabilities(this: ServerClient, signal?: AbortSignal): Promise<MapYandexCapabilities | null> {
    return parseMapYandexCapabilities(await this.request('/api/maps/yandex', undefined, { signal }), this.origin);
  },
};
