import { raceAbort } from '@/basics/abort';
import { isOutage } from '@/basics/outage';
import { isRecord } from '@/basics/record-checks';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { assertPairWritable, pairEpoch } from '@/core/storage/history/pair-state';
import { REQUEST_ABORTED } from '@/net/route/control-read';
import { requireOwner } from '../access/client-owner';
import { requireSignedIn } from '../access/session';
import type { RtcWritePermit } from '../fence/call-signal-permit';
import { exchange } from './exchange';
import { mediaSlot, retryPause } from './media-slots';
import { isPairBoundWrite, isPartRead, isStatusRead, takesMediaSlot } from './request-class';
import {
  FilePartNeedsJSON,
  FileStatusReadTimeout,
  InvalidFilePartFrame,
  InvalidMediaV2Frame,
  ServerRequestError,
} from './request-errors';
import type { ServerClient } from './server-client';

export type UploadTrace = { span(name: string): () => void };

/** What every operation takes that carries media. */
export type TransferOptions = { readonly signal?: AbortSignal | undefined; readonly trace?: UploadTrace | undefined };

/** A record goes out as JSON; bytes leave as the very same object, since the guards know them by identity. */
export type RequestBody = object | Uint8Array<ArrayBuffer>;

export type RequestOptions = {
  signal?: AbortSignal | undefined;
  /** For an envelope of kind "signal": the permit of exactly that packet. */
  signalContext?: RtcWritePermit | undefined;
  /** Runs just before the request leaves, and again when its route is known; throws to stop it. */
  dispatchCheck?: (() => void) | undefined;
  uploadTrace?: UploadTrace | undefined;
  accept?: string | undefined;
};

const LAST_TRY = 2;
const PAUSE = 1000;

export const requestOperations = {
  /**
   * Without a body a GET, with one a POST. The reply is as the server sent it, or the decoded parts of a binary one: the
   * caller's parser decides. Only reads of file parts and of transfer states are repeated here, never a write.
   */
  async request(this: ServerClient, path: string, body?: RequestBody, options: RequestOptions = {}): Promise<unknown> {
    if (!takesMediaSlot(path)) return requestWithRetries(this, path, body, options);
    const release = await mediaSlot(this.abort.signal, options.signal);
    try {
      return await requestWithRetries(this, path, body, options);
    } finally {
      release();
    }
  },
};

async function requestWithRetries(
  client: ServerClient,
  path: string,
  body: RequestBody | undefined,
  options: RequestOptions,
): Promise<unknown> {
  let asksForJSON = false;
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await requestOnce(client, path, body, options, asksForJSON);
    } catch (error) {
      if (client.abort.signal.aborted || options.signal?.aborted) throw error;
      if (error instanceof FilePartNeedsJSON && !asksForJSON) {
        // After the last try this is one more, and its outcome is final.
        asksForJSON = true;
        continue;
      }
      if (attempt >= LAST_TRY || !isWorthRepeating(path, body, error)) throw error;
      await retryPause(PAUSE * (attempt + 1), client.abort.signal, options.signal);
    }
  }
}

function isWorthRepeating(path: string, body: RequestBody | undefined, error: unknown): boolean {
  if (body || error instanceof InvalidFilePartFrame || error instanceof InvalidMediaV2Frame) return false;
  if (error instanceof ServerRequestError) {
    return isOutage(error) && (isPartRead(path) || isStatusRead(path));
  }
  if (isPartRead(path)) return true;
  return isStatusRead(path) && (error instanceof FileStatusReadTimeout || error instanceof TypeError);
}

async function requestOnce(
  client: ServerClient,
  path: string,
  body: RequestBody | undefined,
  options: RequestOptions,
  asksForJSON: boolean,
): Promise<unknown> {
  if (client.mayAsk) await raceAbort(client.mayAsk(), client.abort.signal, REQUEST_ABORTED);
  requireSignedIn();
  const sent = body && isPairBoundWrite(path) ? await stampPairEpoch(client, body) : body;
  const endDispatch = options.uploadTrace?.span('upload-dispatch');
  try {
    await client.guardLegacyDispatch(path, sent, options.signalContext);
    await client.guardMediaV2Dispatch(path, sent);
  } finally {
    endDispatch?.();
  }
  if (path.startsWith('/api/secure-messaging/v3/')) {
    if (!client.outboundOwner) throw new Error('SECURE_OWNER_NOT_BOUND');
    requireOwner(client);
  }
  options.dispatchCheck?.();

  const endExchange = options.uploadTrace?.span('upload-http');
  try {
    return await exchange(client, path, sent, options, asksForJSON);
  } finally {
    endExchange?.();
  }
}

/** Names the pairing that a write belongs to, so that the server refuses what was meant for an earlier one. */
async function stampPairEpoch(client: ServerClient, body: RequestBody): Promise<RequestBody> {
  const { peer = undefined, recipient = undefined } = isRecord(body) ? body : {};
  const contact = peer ?? recipient;
  if (typeof contact !== 'string') return body;
  const { publicKey } = await getIdentity();
  const epoch = client.pairScope?.peer === contact ? client.pairScope.epoch : pairEpoch(publicKey, contact);
  assertPairWritable(publicKey, contact, epoch);
  return epoch === undefined ? body : { ...body, pairEpoch: epoch };
}
