import { canonicalTranslationSource } from './catalogue';

export const networkErrorNotice = 'Проверь интернет, что-то не так';
export const serverTimeoutNotice = 'Сервер не ответил вовремя. Повторите попытку.';
const serverIdentityNotice = 'Не удалось подтвердить подлинность сервера.';
const serverUnavailableNotice = 'Сервер недоступен.';
const badServerReplyNotice = 'Неверный ответ сервера.';
export const STORAGE_FULL_NOTICE =
  'Не удалось сохранить файл: хранилище приложения заполнено. Откройте «Настройки → Безопасность и данные» и очистите временный кэш или удалите ненужные личные медиа. Затем повторите попытку.';
const SECURE_CHAT_NOTICE = 'Не удалось подготовить защищённый чат. Переписка сохранена.';

const connectionNotices = [
  'Нет связи с сервером · пробуем снова',
  'Нет связи с сервером. Звонок станет доступен после подключения.',
  serverUnavailableNotice,
  serverTimeoutNotice,
  'Не удалось подключиться. Проверьте интернет и попробуйте снова.',
  'Не удалось связаться с сервером. Проверьте интернет и попробуйте ещё раз. Способ связи не изменён.',
];

const whole = (sentences: string) => new RegExp(`^(?:\\w*Error:\\s*)?(?:${sentences})$`, 'i');

const networkFailures: [RegExp, string][] = [
  [whole('Direct service identity verification timed out'), serverTimeoutNotice],
  [
    whole(
      'SERVER_ID_MISMATCH|Direct service identity (?:header )?mismatch|Direct services require a verified server identity',
    ),
    serverIdentityNotice,
  ],
  [
    whole(
      'Direct service identity verification failed|Direct service verification superseded|Direct services are disabled',
    ),
    serverUnavailableNotice,
  ],
  [whole('Invalid public service identity request'), badServerReplyNotice],
  // Of the upload of a streamed video.
  [/\bRIVU_APP_MEDIA_V2_UPLOAD_V1:http-(?:429|5)/, serverUnavailableNotice],
  [/\bRIVU_APP_MEDIA_V2_UPLOAD_V1:(?:network|timeout)\b/, networkErrorNotice],
  [
    /\b(?:fetch failed|Network request failed|Failed to fetch|Load failed|NetworkError)\b|The Internet connection appears to be offline|UnknownHostException|Unable to resolve host|NSURLErrorDomain.*-1009/i,
    networkErrorNotice,
  ],
];
const storageFull = /SQLL?ITE_FULL|database or disk is full|ENOSPC|no space left on device/i;
const bareNetworkFailure =
  /^(?:Network request failed|Failed to fetch|Load failed|NetworkError(?: when attempting to fetch resource\.?)?|The Internet connection appears to be offline\.)$/i;
const expiredFile = /^Срок хранения файла ист[её]к(?: или отправка отменена)?[.!]?$/;
const mediaGone = /^Медиа больше не ?доступно[.!]?$/i;
const peerNotConnected = /Собеседник (?:ещ[её] )?(?:не подключил этот VPS|не подключ[её]н)/i;

/** A raw network or server identity failure as a notice for people; every other text unchanged. */
export function readableNetworkError(text: string): string {
  const trimmed = text.trim();
  return networkFailures.find(([failure]) => failure.test(trimmed))?.[1] ?? text;
}

/** A raw failure of a full device as a notice for people; every other text unchanged. */
export function readableStorageError(text: string): string {
  return storageFull.test(text) ? STORAGE_FULL_NOTICE : text;
}

/** Any raw failure as a notice for people, also a code of the secure protocol; every other text unchanged. */
export function readableFailure(text: string): string {
  if (text.includes('SECURE_') && /^[A-Z0-9_]+$/.test(text)) return SECURE_CHAT_NOTICE;
  return readableNetworkError(readableStorageError(text));
}

/** What a screen shows of a failure, still to be translated: the empty text where it stays silent. */
export function visibleError(text = ''): string {
  const isSilent =
    !text ||
    isGenericServerTimeout(text) ||
    isExpiredFileNotice(text) ||
    mediaGone.test(canonicalTranslationSource(text.trim())) ||
    peerNotConnected.test(text);
  return isSilent ? '' : readableNetworkError(text);
}

/** Whether a text, raw or in any language, only says that the server took too long. */
export function isGenericServerTimeout(text: string): boolean {
  const readable = readableNetworkError(text.trim());
  return readable === serverTimeoutNotice.slice(0, -1) || canonicalTranslationSource(readable) === serverTimeoutNotice;
}

export function isExpiredFileNotice(text: string): boolean {
  return expiredFile.test(text.trim());
}

/** Whether a text says that the connection is lost. Screens pass `t`, so that translated notices count too. */
export function isConnectionNotice(text = '', translate: (notice: string) => string = notice => notice): boolean {
  const trimmed = text.trim();
  if (bareNetworkFailure.test(trimmed)) return true;
  const readable = readableNetworkError(trimmed);
  return connectionNotices.some(notice => readable === notice || trimmed === translate(notice));
}
