export type ServerRequestResult = 'ok' | 'timeout' | 'network' | 'http' | 'cancelled' | 'invalid';

/** Records how one request went. */
export type ServerRequestTrace = {
  resolved(url: string): void;
  headers(status: number): void;
  progress(bytes: number): void;
  finish(result: ServerRequestResult): void;
};

export const noServerRequestTrace: ServerRequestTrace = {
  resolved() {},
  headers() {},
  progress() {},
  finish() {},
};

export function beginServerRequestTrace(_path: string, _method: string): ServerRequestTrace {
  return noServerRequestTrace;
}
