import type { PhotoPoint } from '@/core/formats/photo-point';
import { entryKey } from '@/model/activities/packet-text';
import type {
  PhotoPointQuestionRecord,
  PhotoPointResponse,
  PhotoPointThread,
} from '@/model/activities/photo-point/thread-record';

/** Which of the two photos. */
export type Slot = 0 | 1;

export const keyOf = ({ entry }: Pick<PhotoPointQuestionRecord, 'entry'>) => entryKey(entry);
export const slotOf = ({ photo }: PhotoPoint): Slot => photo ?? 0;

/** The photo that a point is on; nothing when it was deleted. */
export const photoAt = ({ root, comparison }: PhotoPointThread, point: PhotoPoint) => (point.photo ? comparison : root);

/** What was said besides the decisions; who agrees may say something with that. */
export const commentsOf = ({ responses }: PhotoPointQuestionRecord) =>
  responses.filter(({ action, entry }) => !action || (action === 'agree' && entry.message.text.includes('\n')));

/** The words of a comment, without what only says that somebody agrees. */
export const commentText = ({ action, entry: { message } }: PhotoPointResponse) =>
  action ? message.text.slice(message.text.indexOf('\n') + 1) : message.text;
