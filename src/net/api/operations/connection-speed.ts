/*
 * Measures how fast a connection is, for accounts with dedicated access. connectionSpeed first
 * asks for that access through the client, then gives measureConnectionSpeed a transfer function
 * that does single uploads and downloads. One controller spans the whole run.
 */
import { followWithin } from '@/basics/abort';
import { connectionSpeedFetch } from '@/net/route/platform-fetches';
import { serverFetch } from '@/net/route/server-route';
import { requireOwner } from '../access/client-owner';
import { clientPlatform } from '../client/client-headers';
import { mediaAbort } from '../client/media-slots';
import type { ServerClient } from '../client/server-client';
import { type ConnectionSpeed, measureConnectionSpeed, type SpeedPhase, type Transfer } from './speed-measurement';

/**
 * Covers the whole run, including the access check, and not each transfer.
 */
const LONGEST_TEST = 180_000;

export const connectionSpeedOperations = {
  /** Sends and fetches test data, for accounts that have the better quality of calls. */
  async connectionSpeed(
    this: ServerClient,
    signal?: AbortSignal,
    progress: (phase: SpeedPhase) => void = () => {},
  ): Promise<ConnectionSpeed> {
    // Three things can end the run: the time limit, the closing of the client, and the caller's
    // own signal.
    const { controller, close } = followWithin(LONGEST_TEST, this.abort.signal, signal);
    const requireCurrent = () => {
      // Comes before the owner check, so that a run that was stopped is reported as aborted.
      if (controller.signal.aborted) throw mediaAbort();
      requireOwner(this);
    };
    // Past the pipeline: a place among the transfers or a repeated try would be measured too.
    const transfer: Transfer = async (body, signal) => {
      requireCurrent();
      // Written by hand because this request doesn't go through the client's own `request`.
      const headers = {
        Authorization: `Bearer ${this.token}`,
        'Content-Type': 'application/octet-stream',
        'X-Roda-Client': clientPlatform,
      };
      // A transfer without a body is a download. Redirects are errors, so the token and the test
      // data aren't sent on to another address.
      return serverFetch(
        `${this.origin}/api/account/connection-speed`,
        { method: body ? 'POST' : 'GET', headers, redirect: 'error', signal, ...(body && { body }) },
        requireCurrent,
        connectionSpeedFetch,
      );
    };
    try {
      requireCurrent();
      const { dedicated } = await this.getQualityAccess(controller.signal);
      if (!dedicated) throw new Error('Проверка скорости доступна выделенным клиентам.');
      requireCurrent();
      // Without `await` the `finally` below would run at once and abort the measurement that has
      // just begun.
      return await measureConnectionSpeed(transfer, controller.signal, progress);
    } finally {
      // Stops transfers that are still open when the run ends early.
      controller.abort();
      close();
    }
  },
};
