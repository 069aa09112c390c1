import { isHex, isRecord } from '@/basics/record-checks';

const REASONS = [
  'spam',
  'violence',
  'pornography',
  'fraud',
  'prohibited_goods',
  'extremism',
  'insult',
  'suicide',
  'other',
] as const;

export type ModerationReason = (typeof REASONS)[number];

/** A complaint of one member of a group about another. `groupEpoch` is the complainer's own membership. */
export type ModerationRequest = {
  id: string;
  groupId: string;
  groupEpoch: string;
  target: string;
  reason: ModerationReason;
  text: string;
};

/** `duplicate` when the server had this very complaint already. */
export type ModerationReceipt = { id: string; duplicate: boolean };

export const MODERATION_TEXT_LIMIT = 4000;

export function isModerationReason(value: unknown): value is ModerationReason {
  return REASONS.includes(value as ModerationReason);
}

export function parseModerationRequest(value: unknown): ModerationRequest {
  if (!isRecord(value)) throw invalidComplaint();
  const { id, groupId, groupEpoch, target, reason, text } = value;
  if (
    !isHex(id, 32) ||
    !isHex(groupId, 32) ||
    !isHex(groupEpoch, 32) ||
    !isHex(target, 64) ||
    !isModerationReason(reason) ||
    typeof text !== 'string' ||
    /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(text)
  ) {
    throw invalidComplaint();
  }
  if (!text.trim()) throw new Error('Опишите ситуацию перед отправкой.');
  if (text.length > MODERATION_TEXT_LIMIT) throw new Error('В обращении может быть не больше 4 000 символов.');
  return { id, groupId, groupEpoch, target, reason, text: text.trim() };
}

export function parseModerationReceipt(value: unknown): ModerationReceipt {
  if (!isRecord(value) || !isHex(value.id, 32) || typeof value.duplicate !== 'boolean') {
    throw new Error('Не удалось подтвердить отправку обращения. Повторите попытку.');
  }
  return { id: value.id, duplicate: value.duplicate };
}

function invalidComplaint(): Error {
  return new Error('Неверные данные жалобы.');
}
