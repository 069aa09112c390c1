import { createSerialQueue } from '@/basics/serial-queue';
import type { AttachmentKind } from '@/core/formats/attachment-limits';
import type { ProducerRecord } from '@/native/streaming-video';
import { mediaCompressionPolicyForQuality } from '@/net/api/records/compression-policy';
import { fetchMediaQualitySettings } from '../quality/quality-settings';
import { offered, required, throwIfCancelled } from './native-operations';

export type PickedVideo = {
  kind: AttachmentKind;
  roundVideo?: boolean;
  name: string;
  uri: string;
  size: number;
  caption?: string;
};

const LONGEST_NAME = 176;

/** The device's module ties a key to the video that was begun last: nobody else may begin one in between. */
export const videoBeginnings = createSerialQueue();

/** Opens a picked video at the quality that the server wants, or with `hd` at the best one. */
export async function createNativePickedVideo(
  { kind, roundVideo, name, uri, size }: PickedVideo,
  hd: boolean,
  signal: AbortSignal,
): Promise<ProducerRecord> {
  throwIfCancelled(signal);
  if (kind !== 'video' || roundVideo) throw new Error('Потоковая отправка предназначена для обычного видео.');
  const settings = await fetchMediaQualitySettings(signal);
  const profile = hd || settings.video === 'original' ? '1080p' : settings.video;
  const { video } = mediaCompressionPolicyForQuality({ ...settings, video: profile }, 'video');
  const create = required('mediaV2CreateProducer');
  throwIfCancelled(signal);
  const record = await create(uri, {
    name: sentName(name),
    profile,
    maxEdge: video.maxEdge,
    maxShortEdge: video.maxShortEdge ?? video.maxEdge,
    videoBitrate: video.videoBitsPerSecond,
    audioBitrate: video.audioBitsPerSecond,
  });
  try {
    throwIfCancelled(signal);
    if (!record?.producerRef || record.sourceBytes !== size || record.profile !== profile) {
      throw new Error('Исходное видео или профиль качества изменились.');
    }
    return record;
  } catch (error) {
    if (record?.producerRef) await offered('mediaV2AbortSource')?.(record.producerRef).catch(() => {});
    throw error;
  }
}

/** What arrives is an MP4, whatever was picked. */
export function sentName(name: string): string {
  const clean = name.replace(/[\0-\x1f\\/]/g, '_').replace(/\.[^.]+$/, '');
  return `${clean.slice(0, LONGEST_NAME)}.mp4`;
}
