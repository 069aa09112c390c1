import type { ComponentProps } from 'react';
import type { WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { language, t } from '@/core/i18n/language';
import { type SurprisePresentation, surpriseEntries } from '@/model/activities/experiment/surprise';
import type { ToolEntry } from '@/model/activities/packet-text';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { ActivityStrip } from '../activity/activity-strip';
import { useActivityItems } from '../activity/use-activity-items';
import { photoPointCounts } from '../photo-point/texts/counts.words';
import { TogetherWarmArt } from '../tools/warm-art';

type SurpriseNewsProps = {
  chat: OpenChat;
  entries: readonly ToolEntry[];
  surprises: SurprisePresentation;
  /** The messages on screen. */
  shown: WatchedRecord<ReadonlySet<string>>;
  onOpen: (entry: ToolEntry) => void;
};

/** Leads to the surprises of a chat in which others have done something new. */
export function SurpriseNews({ chat, entries, surprises, shown, onOpen }: SurpriseNewsProps) {
  const own = [...surprises.roots.values()].map(thread => ({
    entry: thread.root.entry,
    topic: () => thread.root.packet.title,
    entries: surpriseEntries(thread),
  }));
  return <SurpriseActivity items={useActivityItems('surprise', chat, entries, own, shown)} onOpen={onOpen} />;
}

export function SurpriseActivity({ items, onOpen }: Pick<ComponentProps<typeof ActivityStrip>, 'items' | 'onOpen'>) {
  const { honey, ink, line, accent } = warmTogetherPalette();
  const unread = items.reduce((sum, item) => sum + item.unread, 0);
  return (
    <ActivityStrip
      items={items}
      label={`${t('Сговорились')} · ${photoPointCounts(language(), 0, 0, unread).updates}`}
      art={<TogetherWarmArt kind="surprise" size={30} />}
      look={{ paper: honey, ink, line, accent }}
      onOpen={onOpen}
    />
  );
}
