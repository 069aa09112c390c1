import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { compareTexts } from '@/basics/text-order';
import { isPreviewText } from './progressive-preview';
import { STATUS_STORY_DURATION_MS } from './status-limits';

export { MAX_STORIES, STATUS_STORY_DURATION_MS } from './status-limits';

/** How far the clock of a sender may run ahead of the own one. */
const CLOCK_TOLERANCE_MS = 300_000;

/** A server with a wrong clock can end a status so much too early, and no more. */
const EARLY_END_MS = 3_600_000;

export type StatusStory = {
  id: string;
  createdAt: number;
  expiresAt: number;
  preview?: string;
};

/** One revision of a profile's cover; the newest one holds. */
export type ProfileCover = { revision: string; updatedAt: number; removed?: true };

/** The members of a message's options that give it a meaning of its own. */
export type SpecialContent = {
  statusStory?: unknown;
  profileCover?: Pick<ProfileCover, 'removed'>;
  location?: unknown;
  togetherInvite?: unknown;
};

/**
 * An expired status is no failure. `now` holds off markers from the future: what is read back from a history was checked
 * when it came, so hand in `Infinity` there, or a phone whose clock went back can't read its own messages.
 */
export function parseStatusStory(value: unknown, now = sharedTime()): StatusStory {
  if (
    !isRecord(value) ||
    !isHex(value.id, 32) ||
    !isIntegerWithin(value.createdAt, 1) ||
    value.createdAt > now + CLOCK_TOLERANCE_MS ||
    !isIntegerWithin(value.expiresAt, 1) ||
    value.expiresAt - value.createdAt !== STATUS_STORY_DURATION_MS ||
    !(value.preview === undefined || isPreviewText(value.preview))
  ) {
    throw new Error('Неверный статус.');
  }
  const { id, createdAt, expiresAt, preview } = value;
  return { id, createdAt, expiresAt, ...(preview !== undefined && { preview }) };
}

/** Whether a status is over so surely that its data may be deleted for good. */
export function hasStoryEnded({ expiresAt }: Pick<StatusStory, 'expiresAt'>): boolean {
  return expiresAt <= Math.min(sharedTime(), Date.now() + EARLY_END_MS);
}

/** For `now`, see `parseStatusStory`. */
export function parseProfileCover(value: unknown, now = sharedTime()): ProfileCover {
  if (
    !isRecord(value) ||
    !isHex(value.revision, 32) ||
    !isIntegerWithin(value.updatedAt, 1) ||
    value.updatedAt > now + CLOCK_TOLERANCE_MS ||
    !(value.removed === undefined || typeof value.removed === 'boolean')
  ) {
    throw new Error('Неверная обложка профиля.');
  }
  const { revision, updatedAt, removed } = value;
  return { revision, updatedAt, ...(removed && { removed }) };
}

/** Below zero when `a` is older than `b`. Both sides of a chat come to the same order. */
export function compareProfileCovers(a: ProfileCover, b: ProfileCover): number {
  return a.updatedAt - b.updatedAt || compareTexts(a.revision, b.revision);
}

/** Fails when a message of this packet type and attachment can't carry the special part that it names. */
export function validateSpecialContent(options: SpecialContent, type: string, attachment?: { kind: string }): void {
  const { statusStory, profileCover, location, togetherInvite } = options;
  if ([statusStory, profileCover, location].filter(part => part !== undefined).length > 1) {
    throw new Error('Несовместимые данные сообщения.');
  }
  if (togetherInvite !== undefined && type !== 'text') throw new Error('Неверное приглашение в конверт.');
  const media = type === 'attachment' ? attachment?.kind : undefined;
  if (statusStory !== undefined && media !== 'image' && media !== 'video') {
    throw new Error('В статус можно добавить только фото или видео.');
  }
  if (profileCover !== undefined && (profileCover.removed ? type !== 'text' : media !== 'image')) {
    throw new Error('Для обложки профиля нужна фотография.');
  }
  if (location !== undefined && type !== 'text') throw new Error('Неверные геоданные.');
}
