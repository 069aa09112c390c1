/*
 * Supplies a dispatch guard that refuses nothing: it resolves without looking at the path or the
 * body.
 */
import type { RequestBody } from '../client/request';
import type { ServerClient } from '../client/server-client';

export const streamingVideoOperations = {
  async guardMediaV2Dispatch(this: ServerClient, _path: string, _body: RequestBody | undefined): Promise<void> {},
};
