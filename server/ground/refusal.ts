/** A request that isn't carried out: the client shows the text and decides by the status. Its changes are rolled back. */
export class Refusal extends Error {
  readonly status: number;
  /** Members of the reply beside `error`. */
  readonly details: object;
  /** The changes made so far stay, as a counted wrong guess must. */
  readonly keepsChanges: boolean;

  constructor(status: number, text: string, options: { details?: object; keepsChanges?: boolean } = {}) {
    super(text);
    this.status = status;
    this.details = options.details ?? {};
    this.keepsChanges = options.keepsChanges ?? false;
  }
}

export const INVALID_REQUEST = 'Неверный запрос.';
export const TOO_MANY = 'Слишком много попыток. Попробуйте позже.';
export const tooMuchWaiting = () =>
  new Refusal(429, 'Слишком много сообщений и файлов ждут доставки. Попробуйте позже.');
export const FAILED = 'Сервер не смог выполнить запрос. Попробуйте ещё раз.';
