/*
 * Records a film, prepares it as a letter attachment and hands it to `onReel`. One abort signal,
 * tied to the life of the component, runs through all the preparation, so closing the recorder
 * stops the work.
 */
import { useEffect, useState } from 'react';
import { prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { inspectNativeChatVideo } from '@/chat/media/prepare/native-video';
import { discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { fetchMediaQualitySettings } from '@/chat/media/quality/quality-settings';
import { ORDINARY_FILE_MAX_BYTES } from '@/core/formats/attachment-limits';
import { t } from '@/core/i18n/language';
import { ReelRecorder } from '@/screens/media/capture/reel-recorder';
import type { MailboxMediaItem } from '../drafts/pickers';

type MailboxReelProps = { onReel: (video: MailboxMediaItem) => Promise<void>; onClose: () => void };

/** Makes a round film for a letter. */
export function MailboxReel({ onReel, onClose }: MailboxReelProps) {
  // The initializer runs once per mount, so renders share one controller.
  const [closing] = useState(() => new AbortController());
  useEffect(() => () => closing.abort(), [closing]);
  const add = async (file: PickedFile) => {
    const video = await prepareReel(file, closing.signal);
    // Preparation may still finish after the recorder is closed; the film must not reach the
    // letter then.
    if (closing.signal.aborted) return;
    await onReel(video);
    // The recording is deleted only after `onReel` has resolved, because a rejection leaves this
    // function earlier.
    await discardPicked(file.uri);
  };
  return <ReelRecorder confirmLabel={t('Добавить в конверт')} onClose={onClose} onRecorded={add} />;
}

async function prepareReel(file: PickedFile, signal: AbortSignal): Promise<MailboxMediaItem> {
  const settings = await fetchMediaQualitySettings(signal);
  const { meta, bytes } = await prepareNativeAttachment(file, settings, signal);
  // The prepared film may be a little shorter.
  const { duration } = await inspectNativeChatVideo(file.uri, signal, ORDINARY_FILE_MAX_BYTES);
  // Without a preview the key is left out altogether. The duration is scaled and rounded to a
  // whole number: 12.3456 becomes 12346.
  const preview = meta.delivery?.preview;
  return {
    name: meta.name,
    mime: meta.mime,
    data: bytes,
    duration: Math.round(duration * 1000),
    ...(preview && { preview }),
  };
}
