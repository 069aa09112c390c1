import { useEffect } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { useLanguage } from '@/core/i18n/use-language';
import { stepKey } from '@/model/activities/chat-steps';
import { buildExperimentIndex, type ExperimentThread } from '@/model/activities/experiment/threads';
import { refKey, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import type { TogetherExperiment } from '../tools/catalogue';
import type { SendStep } from '../tools/tool-sender';

type PanelChat = {
  tool: TogetherExperiment;
  chat: OpenChat;
  entries: readonly ToolEntry[];
  participants: readonly ToolPerson[];
};

export type TogetherExperimentPanelProps = PanelChat & {
  /** What the chat is called. */
  contextName: string;
  /** What to open first; without it something new begins. */
  initialRoot?: MessageRef | undefined;
  sendText: SendStep;
  /** A step is being saved: nobody may leave meanwhile. */
  onBusy: (isBusy: boolean) => void;
  /** Told what the user has before their eyes. */
  onThreadVisible: (thread: ExperimentThread) => void;
  onClose: () => void;
  /** The user wants to talk about it in the chat. */
  onDiscuss?: () => void;
};

/** Where people share out the tasks of a surprise, or ask for help. */
export function TogetherExperimentPanel(props: TogetherExperimentPanelProps) {
  const { tool, entries, participants, initialRoot, onThreadVisible } = props;
  useLanguage();
  const thread = initialRoot && buildExperimentIndex(entries, participants).threads.get(refKey(initialRoot));
  const { ink, muted, paper, line } = warmTogetherPalette();
  // biome-ignore lint/correctness/useExhaustiveDependencies: told with everything that comes in
  useEffect(() => {
    if (thread) onThreadVisible(thread);
  }, [entries]);
  if (thread?.root.packet.tool !== tool) return null;
  const nameOf = (key: string) => participants.find(({ publicKey }) => publicKey === key)?.name ?? '—';
  return (
    <ServiceScrollView contentContainerStyle={styles.page}>
      <SectionText accessibilityRole="header" style={[styles.title, { color: ink }]}>
        {thread.root.packet.title}
      </SectionText>
      {thread.steps.map(({ index, title, claims }) => (
        <View key={index} style={[styles.task, { backgroundColor: paper, borderColor: line }]}>
          <SectionText style={{ color: ink }}>{title}</SectionText>
          <SectionText style={{ color: muted }}>{claims.map(nameOf).join(', ')}</SectionText>
        </View>
      ))}
    </ServiceScrollView>
  );
}

type ExperimentHistoryProps = PanelChat & {
  contextName: string;
  enabled: boolean;
  /** Opens what the message has begun. */
  onHistoryOpen: (root: ToolEntry) => void;
};

/** What people of one chat have done so far, the newest first. */
export function TogetherExperimentHistory({
  tool,
  entries,
  participants,
  contextName,
  enabled,
  onHistoryOpen,
}: ExperimentHistoryProps) {
  useLanguage();
  const { ink, muted, paper, line } = warmTogetherPalette();
  const threads = [...buildExperimentIndex(entries, participants).threads.values()]
    .filter(({ root }) => root.packet.tool === tool)
    .sort((one, other) => other.root.entry.message.time - one.root.entry.message.time);
  return threads.map(({ root }) => (
    <Pressable
      key={stepKey(root)}
      accessibilityRole="button"
      disabled={!enabled}
      onPress={() => onHistoryOpen(root.entry)}
      style={[styles.task, { backgroundColor: paper, borderColor: line }]}
    >
      <SectionText style={{ color: ink }}>{root.packet.title}</SectionText>
      <SectionText style={{ color: muted }}>{contextName}</SectionText>
    </Pressable>
  ));
}

const styles = StyleSheet.create({
  page: { gap: uiSize(10), padding: uiSize(14) },
  title: { fontSize: uiSize(22), fontWeight: '700' },
  task: { gap: uiSize(4), padding: uiSize(12), borderWidth: 1, borderRadius: uiSize(12) },
});
