import { GROUP_VISIBLE_HISTORY_LIMIT } from '@/model/messages/groups/group-record';

type AttachmentShape = {
  /** Width by height. */
  readonly ratio: number;
  /** Taken from a rendered picture; one that was only measured gives way to it. */
  readonly prepared: boolean;
};

/** By the key of the media, the least recently used first. */
const shapes = new Map<string, AttachmentShape>();

/** The shape in which a photo or video was shown in this run: a row that is drawn again has its size at once. */
export function readAttachmentGeometry(key: string): AttachmentShape | undefined {
  const shape = shapes.get(key);
  if (shape) put(key, shape);
  return shape;
}

/** Gives back the shape that holds from now on: the first one, until that of a rendered picture comes. */
export function rememberAttachmentGeometry(key: string, ratio: number, prepared: boolean): AttachmentShape | undefined {
  const known = shapes.get(key);
  const isNews = Number.isFinite(ratio) && ratio > 0 && (!known || (prepared && !known.prepared));
  const shape = isNews ? { ratio, prepared } : known;
  if (shape) put(key, shape);
  if (shapes.size > GROUP_VISIBLE_HISTORY_LIMIT) shapes.delete(shapes.keys().next().value!);
  return shape;
}

function put(key: string, shape: AttachmentShape): void {
  shapes.delete(key);
  shapes.set(key, shape);
}
