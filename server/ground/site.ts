import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip } from 'node:zlib';
import { LASTING_NAME } from '@/platform/service-worker/kept-app';

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.otf': 'font/otf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webmanifest': 'application/manifest+json',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Pictures, sounds and films are packed already, and a few bytes gain nothing. */
const PACKABLE = /\.(css|html|js|json|map|mjs|svg|txt|wasm)$/;
const LEAST_PACKED_BYTES = 1400;

const packings = {
  br: (content: Buffer) =>
    promisify(brotliCompress)(content, {
      params: { [constants.BROTLI_PARAM_QUALITY]: 6, [constants.BROTLI_PARAM_SIZE_HINT]: content.length },
    }),
  gzip: (content: Buffer) => promisify(gzip)(content),
};
type Packing = keyof typeof packings;

/** What was packed once, by the file's path and the way; as large as the built app at most. */
const packed = new Map<string, { tag: string; content: Promise<Buffer> }>();

/** The app runs what came with it, and talks to this server alone. Its styles are written by its own scripts. */
const CONTENT_POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  // The sound encoder starts its worker out of its own text.
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "object-src 'none'",
  "base-uri 'none'",
  "frame-ancestors 'self'",
].join('; ');

/** Delivers the built browser app from `folder`. */
export async function serveSite(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
): Promise<void> {
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405);
  const names = safeNames(path);
  if (!names) return refuse(response, 404);
  const asked = join(folder, ...names);
  // Paths of the app itself, and the page that invitation links open, are all the one page.
  const isPage = extname(asked) === '' || path === '/open.html';
  const file = (await fileAt(asked)) ?? (isPage ? await fileAt(join(folder, 'index.html')) : undefined);
  if (!file) return refuse(response, 404);

  const isPackable = PACKABLE.test(file.path) && file.size >= LEAST_PACKED_BYTES;
  const packing = isPackable ? acceptedPacking(request) : undefined;
  const version = `${file.size.toString(36)}-${Math.floor(file.mtimeMs).toString(36)}`;
  const tag = `"${packing ? `${version}-${packing}` : version}"`;
  const own = reachableFrom(request);
  const headers = {
    'Cache-Control': LASTING_NAME.test(file.path) ? 'public, max-age=31536000, immutable' : 'no-cache',
    ETag: tag,
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'no-referrer',
    'X-Frame-Options': 'SAMEORIGIN',
    'Content-Security-Policy': `${CONTENT_POLICY}; frame-src ${own}; connect-src ${own} data: blob:; img-src ${own} data: blob:`,
    ...(isPackable && { Vary: 'Accept-Encoding' }),
  };
  if (request.headers['if-none-match'] === tag) return void response.writeHead(304, headers).end();
  const type = TYPES[extname(file.path).toLowerCase()] ?? 'application/octet-stream';
  if (packing) {
    const content = await pack(file.path, tag, packing);
    response.writeHead(200, {
      ...headers,
      'Content-Type': type,
      'Content-Encoding': packing,
      'Content-Length': content.length,
    });
    return void response.end(request.method === 'HEAD' ? undefined : content);
  }
  response.writeHead(200, { ...headers, 'Content-Type': type, 'Content-Length': file.size });
  if (request.method === 'HEAD' || file.size === 0) return void response.end();
  // Whoever leaves before the end must not leave the file open behind them.
  pipeline(createReadStream(file.path, { end: file.size - 1 }), response, () => {});
}

/** A page that was opened under `localhost` calls the server by its number, which is another address to the browser. */
function reachableFrom({ headers, socket }: IncomingMessage): string {
  const own = `127.0.0.1:${socket.localPort}`;
  return `'self'${headers.host?.startsWith('localhost') ? ` http://${own} ws://${own}` : ''}`;
}

/** The best way that the browser takes. */
function acceptedPacking(request: IncomingMessage): Packing | undefined {
  const accepted = String(request.headers['accept-encoding'] ?? '')
    .split(',')
    .map(entry => entry.split(';').map(part => part.trim()))
    .filter(([, weight]) => !weight?.startsWith('q=') || Number(weight.slice(2)) > 0)
    .map(([name]) => name);
  return (['br', 'gzip'] as const).find(packing => accepted.includes(packing));
}

async function pack(path: string, tag: string, packing: Packing): Promise<Buffer> {
  const key = `${packing} ${path}`;
  let known = packed.get(key);
  if (known?.tag !== tag) {
    known = { tag, content: readFile(path).then(packings[packing]) };
    packed.set(key, known);
    known.content.catch(() => packed.delete(key));
  }
  return known.content;
}

/** The names that a path consists of, unless one of them could lead out of the folder or to a hidden file. */
function safeNames(path: string): string[] | undefined {
  try {
    const names = decodeURIComponent(path)
      .split('/')
      .filter(name => name !== '');
    return names.some(name => name.startsWith('.') || /[\\\0]/.test(name)) ? undefined : names;
  } catch {
    return undefined;
  }
}

async function fileAt(path: string): Promise<{ path: string; size: number; mtimeMs: number } | undefined> {
  const found = await stat(path).catch(() => undefined);
  return found?.isFile() ? { path, size: found.size, mtimeMs: found.mtimeMs } : undefined;
}

function refuse(response: ServerResponse, status: number): void {
  // untranslated: no app is there to show it
  const body = Buffer.from('{"error":"Страница не найдена."}');
  response.writeHead(status, { 'Content-Type': 'application/json', 'Content-Length': body.length }).end(body);
}
