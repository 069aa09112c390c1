import { useMemo } from 'react';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import { TogetherSharedDiscussion } from './discussion';
import { TogetherSharedCard } from './shared-card';

/** Cards that lead to what several people, each of them a contact, talk about in a room of its own. */
export const useSharedCards: ChatTool<ToolEntry> = ({ entries, opened, open, close, afterwards }) => {
  // The card may have been deleted since it was opened.
  const entry = opened && entries.find(each => entryKey(each) === entryKey(opened));
  return {
    messageOf: useMemo(
      () => (card: ToolEntry) => {
        if (!readTogetherSharedCard(card)) return undefined;
        const show = () => open(useSharedCards, card);
        return { isWide: true, open: show, card: <TogetherSharedCard entry={card} onOpen={show} /> };
      },
      [open],
    ),
    window: entry && readTogetherSharedCard(entry) && (
      <TogetherSharedDiscussion
        entry={entry}
        onClose={() => {
          close();
          afterwards();
        }}
      />
    ),
  };
};
