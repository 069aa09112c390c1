import { isHex } from '@/basics/record-checks';

/** What a path of secure streamed video is for, with what it must say of the segments. */
export type SecureMediaV2Use =
  | { readonly kind: 'upload' }
  | { readonly kind: 'read'; readonly indexes: readonly number[] }
  | { readonly kind: 'download'; readonly from: number };

const FOLDER = '/api/secure-messaging/v3/media-v2/';
/** Only there to complete a bare path: no server has this name. */
const NO_SERVER = 'https://server.invalid';

const KEYS = {
  upload: 'device,id,room',
  read: 'device,id,room,segments,sender',
  download: 'device,from,id,room,sender',
};

/** The native exchange follows such a path with the device's token, so it must be exactly what this transfer needs. */
export function checkedSecureMediaV2Path(path: string, transferId: string, use: SecureMediaV2Use): string {
  const url = parseBarePath(path);
  if (url?.pathname !== FOLDER + (use.kind === 'download' ? 'download' : 'segments')) {
    throw new Error('Неверный адрес защищённого видео.');
  }
  const query = url.searchParams;
  if (
    [...query.keys()].sort().join() !== KEYS[use.kind] ||
    query.get('id') !== transferId ||
    !isHex(query.get('room'), 64) ||
    !isHex(query.get('device'), 32)
  ) {
    throw new Error('Неверная привязка защищённого видео.');
  }
  const isRight =
    use.kind === 'upload' ||
    (isHex(query.get('sender'), 32) &&
      (use.kind === 'read' ? query.get('segments') === use.indexes.join() : query.get('from') === String(use.from)));
  if (!isRight) throw new Error('Неверные сегменты защищённого видео.');
  return url.pathname + url.search;
}

function parseBarePath(path: string): URL | undefined {
  try {
    const url = new URL(path, NO_SERVER);
    return path.startsWith('/') && url.origin === NO_SERVER && !url.hash ? url : undefined;
  } catch {
    return undefined;
  }
}
