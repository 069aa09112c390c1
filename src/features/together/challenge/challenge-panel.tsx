import type { OpenChat } from '@/chat/open-chat';
import { useLanguage } from '@/core/i18n/use-language';
import { buildChallengeIndex } from '@/model/activities/challenge/threads';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { refKey, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { ActivityWindow } from '../frame/activity-screen';

export type ChallengePanelProps = {
  /** Of a group. */
  chat: OpenChat;
  entries: readonly ToolEntry[];
  participants: readonly ToolPerson[];
  /** What to open first; without it something new begins. */
  initialRoot?: MessageRef | undefined;
  authorName: (publicKey: string) => string;
  onClose: () => void;
};

/** A challenge of a group, in a window of its own: who has answered it, and whose turn it is. */
export function ChallengePanel({ chat, entries, participants, initialRoot, authorName, onClose }: ChallengePanelProps) {
  useLanguage();
  const index = buildChallengeIndex(entries, { groupId: chat.summary?.id ?? '', members: participants });
  const thread = initialRoot && index.threads.get(refKey(initialRoot));
  return (
    <ActivityWindow service="challenge" scene="draft" title={thread?.root.packet.title} onBack={onClose}>
      <ServiceScrollView>
        {thread?.contributions.map(step => (
          <SectionText key={stepKey(step)}>{authorName(stepAuthor(step))}</SectionText>
        ))}
      </ServiceScrollView>
    </ActivityWindow>
  );
}
