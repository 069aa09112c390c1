import { wrongReply } from '@/basics/wrong-reply';
import { randomBytes } from '@/platform/random';
import { ServerRequestError } from '../client/request-errors';

/** In megabits per second. */
export type ConnectionSpeed = { uploadMbps: number; downloadMbps: number };
export type SpeedPhase = 'upload' | 'download';

/** With a body it is sent to the server; without one the server sends as much as it likes. */
export type Transfer = (body: Uint8Array<ArrayBuffer> | undefined, signal: AbortSignal) => Promise<Response>;

/** Each way, as the user was told. */
const TEST_BYTES = 10_000_000;
const UPLOAD_BYTES = 2_500_000;
const RANDOM_BYTES = 50_000;

export async function measureConnectionSpeed(
  transfer: Transfer,
  signal: AbortSignal,
  progress: (phase: SpeedPhase) => void,
): Promise<ConnectionSpeed> {
  progress('upload');
  const body = incompressibleBytes();
  const uploadMbps = await measure(async () => {
    await readAll(await transfer(body, signal));
    return body.length;
  });
  progress('download');
  const downloadMbps = await measure(async () => {
    const received = await readAll(await transfer(undefined, signal));
    if (received === 0) throw wrongReply();
    return received;
  });
  return { uploadMbps, downloadMbps };
}

/** Repeats a transfer until all test data has gone this way. Its bytes and the time it took, all in all, give the speed. */
async function measure(run: () => Promise<number>): Promise<number> {
  const start = performance.now();
  let bytes = 0;
  while (bytes < TEST_BYTES) bytes += await run();
  const seconds = Math.max(performance.now() - start, 1) / 1000;
  return (bytes * 8) / 1_000_000 / seconds;
}

/** A refusal is no speed. */
async function readAll(response: Response): Promise<number> {
  const { byteLength } = await response.arrayBuffer();
  if (!response.ok) throw new ServerRequestError('Сервер недоступен.', response.status);
  return byteLength;
}

/** What stands between here and the server may compress, and would then seem faster than it is. */
function incompressibleBytes(): Uint8Array<ArrayBuffer> {
  const pattern = randomBytes(RANDOM_BYTES);
  const bytes = new Uint8Array(UPLOAD_BYTES);
  for (let at = 0; at < bytes.length; at += pattern.length) bytes.set(pattern, at);
  return bytes;
}
