import { isIdentifier } from '@/basics/record-checks';
import type { RequestBody } from '../client/request';
import type { ServerClient } from '../client/server-client';
import type { RtcWritePermit } from './call-signal-permit';

export const dispatchGuardOperations = {
  /** Ties the client to one profile for its whole life. */
  bindOutboundOwner(this: ServerClient, key: string): void {
    if (!isIdentifier(key, 64) || (this.outboundOwner !== undefined && this.outboundOwner !== key)) {
      throw new Error('Профиль изменился. Откройте диалог заново.');
    }
    this.outboundOwner = key;
  },

  async guardLegacyDispatch(
    this: ServerClient,
    _path: string,
    _body: RequestBody | undefined,
    _signalContext: RtcWritePermit | undefined,
  ): Promise<void> {},
};
