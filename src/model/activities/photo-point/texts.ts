import {
  normalizePhotoPoint,
  type PhotoPoint,
  type PhotoPointLanguage,
  parsePhotoPointQuote,
  photoPointQuote,
  photoPointWords,
} from '@/core/formats/photo-point';
import { type MessageRef, REPLY_TEXT_LIMIT } from '../../messages/message-records';
import { isMessageId, isMessageRef, isPersonKey } from '../packet-text';

export type PhotoPointAction = 'agree' | 'finish' | 'remove' | 'withdraw';

/** The first line of the message that does it. What people say to that follows. */
export const photoPointActionWords: { readonly [action in PhotoPointAction]: string } = {
  agree: 'Согласен',
  finish: 'Обсуждение завершено',
  remove: 'Отметка удалена',
  withdraw: 'Согласие снято',
};

/** What a message decides about the point that it answers, written in the text that it quotes. */
export type PhotoPointDecision = {
  kind: PhotoPointAction;
  /** The photo of the thread. */
  root: MessageRef;
  point: PhotoPoint;
  language: PhotoPointLanguage;
  /** The own agreement that this one moves or withdraws. */
  previousAgreementId?: string;
};

const TAG = '[rivu.photo-point.';
const DECISION_LIMIT = 500;
const DECISION =
  /^(.+)\n\[rivu\.photo-point\.v([12]):(agree|finish|remove|withdraw):([0-9a-f]{64}):([0-9a-f]{32})(?::([0-9a-f]{32}))?\]$/;
/** Version 1 lines name no earlier agreement, those of version 2 always do. */
const ACTIONS: Record<'1' | '2', readonly PhotoPointAction[]> = {
  1: ['agree', 'finish', 'remove'],
  2: ['agree', 'withdraw'],
};

export function photoPointActionQuote(
  action: PhotoPointAction,
  point: PhotoPoint,
  root: MessageRef,
  language: PhotoPointLanguage,
  previousAgreementId?: string,
): string {
  const version = previousAgreementId === undefined ? '1' : '2';
  const { author, id } = root;
  if (
    !isPhotoPointLanguage(language) ||
    !ACTIONS[version].includes(action) ||
    !isMessageRef({ author, id }) ||
    (previousAgreementId !== undefined && !isMessageId(previousAgreementId))
  ) {
    throw new Error('Invalid photo decision.');
  }
  const previous = previousAgreementId === undefined ? '' : `:${previousAgreementId}`;
  const quote = photoPointQuote('done', normalizePhotoPoint(point), language);
  return `${quote}\n${TAG}v${version}:${action}:${author}:${id}${previous}]`;
}

export function parsePhotoPointAction(text: unknown): PhotoPointDecision | null {
  if (typeof text !== 'string' || text.length > DECISION_LIMIT) return null;
  const [, quoted, version, action, author, id, previousAgreementId] = DECISION.exec(text) ?? [];
  const kind = action as PhotoPointAction;
  if (
    !id ||
    !isPersonKey(author) ||
    (version === '2') !== (previousAgreementId !== undefined) ||
    !ACTIONS[version as '1' | '2'].includes(kind)
  ) {
    return null;
  }
  const quote = parsePhotoPointQuote(quoted);
  if (quote?.kind !== 'done') return null;
  const { point, language } = quote;
  return { kind, root: { author, id }, point, language, ...(previousAgreementId && { previousAgreementId }) };
}

/** Also true for a damaged decision: such a text must not pass for an ordinary quote. */
export function looksLikePhotoPointAction(text: string): boolean {
  return text.includes(TAG);
}

/**
 * What a reply quotes of a text. Quotes of these kinds decide something: whoever is answered could write one, and so decide in
 * the name of those who answer.
 */
export function quotableText(text: string): string {
  const quoted = text.trim().slice(0, REPLY_TEXT_LIMIT);
  return quoted && !looksLikePhotoPointAction(text) && !parsePhotoPointQuote(quoted) ? quoted : '📍';
}

export function isPhotoPointLanguage(value: unknown): value is PhotoPointLanguage {
  return typeof value === 'string' && Object.hasOwn(photoPointWords, value);
}
