import { retryPause } from '@/net/api/client/media-slots';
import { ServerClient } from '@/net/api/client/server-client';

const MOST_TRIES = 4;
const PAUSE_MS = 250;

/**
 * Becoming secure takes a dozen requests in a row, and sending takes a few. The relay knows each of them again, so one that gets
 * lost is repeated instead of beginning with the first.
 */
export function repeatLostRequests(client: ServerClient): void {
  client.request = async (path, body, options) => {
    for (let tries = 1; ; tries++) {
      try {
        return await ServerClient.prototype.request.call(client, path, body, options);
      } catch (error) {
        // A refusal or a server that takes too long is another error.
        if (tries === MOST_TRIES || !(error instanceof TypeError)) throw error;
        await retryPause(PAUSE_MS, client.abort.signal, options?.signal);
      }
    }
  };
}
