import { isRecord } from '@/basics/record-checks';

/** A reply that isn't a success: the server's own text for the user, and the status by which callers decide. */
export class ServerRequestError extends Error {
  readonly status: number;
  /** The server has something else under the id that was sent. */
  readonly isTaken: boolean;
  /** The account that asks was deleted, perhaps by somebody else. */
  readonly isDeleted: boolean;
  constructor(message: string, status: number, { isTaken = false, isDeleted = false } = {}) {
    super(message);
    this.isTaken = isTaken;
    this.isDeleted = isDeleted;
    this.name = 'ServerRequestError';
    this.status = status;
  }
}

/** The status of a reply that a request has failed with; nothing for any other failure. */
export function statusOf(failure: unknown): number | undefined {
  return isRecord(failure) && typeof failure.status === 'number' ? failure.status : undefined;
}

/** Another server answers there now. What it says is no answer to the request. */
export const OTHER_SERVER = 'SERVER_ID_MISMATCH';

/** Whether the server will never take this request, however often it comes. */
export function isRefusal(failure: unknown): boolean {
  const status = statusOf(failure);
  if (status === undefined || (failure as Error).message === OTHER_SERVER) return false;
  return status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}

/**
 * Whether the server has something under this id that was sealed in another way: what still waits in a restored backup, the
 * phone that was lost has sent since. Other conflicts say that nothing was taken.
 */
export function isSentBefore(failure: unknown): boolean {
  return isRecord(failure) && failure.isTaken === true;
}

/** The recipient's app is too old for streamed video. */
export class MediaV2UpdateRequiredError extends Error {
  readonly status = 426;
  constructor() {
    super('Собеседнику нужно обновить Rivu, чтобы получать новые видео. Отправка в старом формате отключена.');
    this.name = 'MediaV2UpdateRequiredError';
  }
}

export class InvalidFilePartFrame extends Error {
  constructor() {
    super('Повреждённый фрагмент файла.');
  }
}

export class InvalidMediaV2Frame extends Error {
  constructor() {
    super('Повреждённый фрагмент видео.');
  }
}

/** A single file part that can't be taken as bytes: the pipeline asks for the same part as JSON. */
export class FilePartNeedsJSON extends Error {}

export class FileStatusReadTimeout extends Error {}
