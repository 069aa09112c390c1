import type { RtcWritePermit } from '../fence/call-signal-permit';
import type { ServerClient } from './server-client';

export type UploadTrace = { span(name: string): () => void };

/** A record goes out as JSON; bytes leave as the very same object, since the guards know them by identity. */
export type RequestBody = object | Uint8Array<ArrayBuffer>;

export type RequestOptions = {
  signal?: AbortSignal;
  /** For an envelope of kind "signal": the permit of exactly that packet. */
  signalContext?: RtcWritePermit;
  /** Runs just before the request leaves, and again when its route is known; throws to stop it. */
  dispatchCheck?: () => void;
  uploadTrace?: UploadTrace;
  accept?: string;
};

export const requestOperations = {
  /** Without a body a GET, with one a POST. The reply is as the server sent it: the caller's parser decides. */
  async request(this: ServerClient, path: string, _body?: RequestBody, _options?: RequestOptions): Promise<unknown> {
    throw new Error(`not built yet: ${path}`);
  },
};
