import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import {
  type ModerationReceipt,
  type ModerationRequest,
  parseModerationReceipt,
  parseModerationRequest,
} from './moderation';

/**
 * Sends the complaint of one form once, even when a reply is lost: the unchanged complaint goes out again under its id, so that
 * the server recognises it. Until its outcome is known no other one can be sent.
 */
export class ModerationSubmission {
  readonly #createId: () => string;
  #flight: Promise<ModerationReceipt> | undefined;
  #pending: { readonly complaint: ModerationRequest; readonly content: string; isUncertain: boolean } | undefined;

  constructor(createId: () => string) {
    this.#createId = createId;
  }

  /** Whether the server may have the last complaint without our knowing. */
  get uncertain(): boolean {
    return this.#pending?.isUncertain ?? false;
  }

  /** Whether the form must keep its fields as they are. */
  get editsLocked(): boolean {
    return this.#flight !== undefined || this.uncertain;
  }

  /**
   * Throws at once when the complaint can't be sent as it is. While one is on its way its own promise comes back. `assertWanted`
   * throws when the complaint may no longer be sent.
   */
  submit(
    fields: Omit<ModerationRequest, 'id'>,
    send: (complaint: ModerationRequest) => Promise<unknown>,
    assertWanted: () => void,
  ): Promise<ModerationReceipt> {
    if (this.#flight !== undefined) return this.#flight;
    assertWanted();
    const last = this.#pending;
    let complaint = parseModerationRequest({ ...fields, id: last?.complaint.id ?? this.#createId() });
    const { id: _, ...rest } = complaint;
    const content = JSON.stringify(rest);
    if (last && last.content !== content) {
      if (last.isUncertain) throw new Error('Статус отправки неизвестен. Повторите отправку этого обращения.');
      complaint = parseModerationRequest({ ...complaint, id: this.#createId() });
    }
    const pending = { complaint, content, isUncertain: true };
    this.#pending = pending;

    const deliver = async () => {
      try {
        assertWanted();
        const receipt = parseModerationReceipt(await send({ ...complaint }));
        assertWanted();
        pending.isUncertain = false;
        return receipt;
      } catch (error) {
        if (isRefusal(error)) pending.isUncertain = false;
        throw error;
      } finally {
        this.#flight = undefined;
      }
    };
    this.#flight = Promise.resolve().then(deliver);
    return this.#flight;
  }
}

/** The server has read the complaint and said no. After a time-out it may still have taken it. */
function isRefusal(error: unknown): boolean {
  return isRecord(error) && isIntegerWithin(error.status, 400, 499) && error.status !== 408;
}
