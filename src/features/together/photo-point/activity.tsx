import type { ComponentProps } from 'react';
import type { WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { language, t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { type PhotoPointPresentation, photoPointThreadEntries } from '@/model/activities/photo-point/presentation';
import { ActivityStrip } from '../activity/activity-strip';
import { useActivityItems } from '../activity/use-activity-items';
import { usePhotoPointLook } from './look/appearance';
import { PhotoPointIcon } from './look/icon';
import { photoPointCounts } from './texts/counts.words';
import { photoPointSubject } from './thread-card';

type PhotoPointNewsProps = {
  chat: OpenChat;
  entries: readonly ToolEntry[];
  threads: PhotoPointPresentation;
  /** The messages on screen. */
  shown: WatchedRecord<ReadonlySet<string>>;
  onOpen: (entry: ToolEntry) => void;
};

/** Leads to the photos of a chat about which others have said something new. */
export function PhotoPointNews({ chat, entries, threads, shown, onOpen }: PhotoPointNewsProps) {
  const own = [...threads.roots.values()].map(thread => ({
    entry: thread.root,
    topic: () => photoPointSubject(thread),
    entries: photoPointThreadEntries(thread),
  }));
  return <PhotoPointActivity items={useActivityItems('point', chat, entries, own, shown)} onOpen={onOpen} />;
}

export function PhotoPointActivity({ items, onOpen }: Pick<ComponentProps<typeof ActivityStrip>, 'items' | 'onOpen'>) {
  const { paper, ink, line, accent } = usePhotoPointLook();
  const unread = items.reduce((sum, item) => sum + item.unread, 0);
  return (
    <ActivityStrip
      items={items}
      label={`${t('Покажи где')} · ${photoPointCounts(language(), 0, 0, unread).updates}`}
      art={<PhotoPointIcon name="pin" color={accent} />}
      look={{ paper, ink, line, accent }}
      onOpen={onOpen}
    />
  );
}
