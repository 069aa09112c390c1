import { isHex, isRecord } from '@/basics/record-checks';
import { isEpochTime, isOptional } from './envelope-checks';

/** What the server knows of one supportive letter. */
export type SupportControl = {
  /** Who sent it. */
  owner: string;
  /** The counterpart of whoever asks: of a letter that was received it is the sender too. */
  peer: string;
  id: string;
  revoked: boolean;
  hidden: boolean;
  /** The server doesn't know the letter. */
  missing?: true;
  openedAt?: number;
};

export function parseSupportControl(value: unknown): SupportControl {
  if (isRecord(value)) {
    const { owner, peer, id, revoked, hidden, missing = false, openedAt } = value;
    if (
      isHex(owner, 64) &&
      isHex(peer, 64) &&
      isHex(id, 32) &&
      typeof revoked === 'boolean' &&
      typeof hidden === 'boolean' &&
      typeof missing === 'boolean' &&
      isOptional(openedAt, isEpochTime)
    ) {
      return { owner, peer, id, revoked, hidden, ...(missing && { missing }), ...(openedAt && { openedAt }) };
    }
  }
  throw new Error('Неверный статус конверта.');
}
