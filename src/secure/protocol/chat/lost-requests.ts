import { retryPause } from '@/net/api/client/media-slots';
import { isPartRead } from '@/net/api/client/request-class';
import { ServerClient } from '@/net/api/client/server-client';

const MOST_TRIES = 4;
const PAUSE_MS = 250;
/** Where there is no way to the server, each try may take as long. */
const LONGEST_MS = 4000;

/**
 * Becoming secure takes a dozen requests in a row, and sending takes a few. The relay knows each of them again, so one that gets
 * lost is repeated instead of beginning with the first. Reads of file parts the client repeats by itself.
 */
export function repeatLostRequests(client: ServerClient): void {
  client.request = async (path, body, options) => {
    const until = performance.now() + LONGEST_MS;
    for (let tries = 1; ; tries++) {
      try {
        return await ServerClient.prototype.request.call(client, path, body, options);
      } catch (error) {
        // A refusal or a server that takes too long is another error.
        const isLost = error instanceof TypeError && (body !== undefined || !isPartRead(path));
        if (!isLost || tries === MOST_TRIES || performance.now() > until) throw error;
        await retryPause(PAUSE_MS, client.abort.signal, options?.signal);
      }
    }
  };
}
