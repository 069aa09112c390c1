import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { requestTogetherChat } from '@/chat/chat-requests';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { companyOf } from '@/model/messages/groups/group-record';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { useChatTools } from '@/screens/chat/tools/use-chat-tools';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { Button } from '@/ui/kit/controls/button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { togetherSketchPalette } from '@/ui/theme/warm-palette';
import { loadSharedRoom } from './load-room';
import { TogetherSketchSurface } from './sketch-page';
import { useTogetherSharedCard } from './use-shared-card';

type SharedDiscussionProps = {
  entry: ToolEntry;
  onClose: () => void;
};

/** Opens what a shared card leads to, once it has come to this device. */
export function TogetherSharedDiscussion({ entry, onClose }: SharedDiscussionProps) {
  const { card, group, chat, discussion, isLoading, nameOf, members } = useTogetherSharedCard(entry);
  if (!card) return null;
  if (!group || !chat || !discussion) return <WaitingPage card={card} isLoading={isLoading} onClose={onClose} />;
  return (
    <OpenDiscussion
      card={card}
      chat={chat}
      name={companyOf(members, chat.publicKey)}
      people={members}
      nameOf={nameOf}
      root={discussion.root}
      onClose={onClose}
    />
  );
}

type WaitingPageProps = { card: TogetherSharedCardRecord; isLoading: boolean; onClose: () => void };

function WaitingPage({ card, isLoading, onClose }: WaitingPageProps) {
  const [attempt, setAttempt] = useState(0);
  const [finished, setFinished] = useState(-1);
  const isBusy = finished < attempt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same card always says the same
  useEffect(() => {
    let isWanted = true;
    loadSharedRoom(card, () => isWanted)
      // The page says that there is nothing, and offers to try again.
      .catch(() => {})
      .finally(() => {
        if (isWanted) setFinished(attempt);
      });
    return () => {
      isWanted = false;
    };
  }, [card.roomId, card.root.id, attempt]);
  const { muted } = togetherSketchPalette();
  return (
    <TogetherSketchSurface title={t(card.tool === 'point' ? 'Покажи где' : 'Сговорились')} onClose={onClose}>
      <View style={styles.waiting}>
        {isBusy && <ActivityIndicator color={muted} />}
        <SectionText aria-live="polite" style={[styles.text, { color: muted }]}>
          {t(isBusy || isLoading ? 'Загружаем обсуждение…' : 'Обсуждение сейчас недоступно')}
        </SectionText>
        <Button secondary disabled={isBusy} onPress={() => setAttempt(attempt + 1)}>
          {t('Попробовать снова')}
        </Button>
      </View>
    </TogetherSketchSurface>
  );
}

type OpenDiscussionProps = {
  card: TogetherSharedCardRecord;
  chat: GroupConversation;
  name: string;
  people: readonly ToolPerson[];
  nameOf: (publicKey: string) => string;
  /** The message that began it. */
  root: ToolEntry;
  onClose: () => void;
};

/** The tools of the room, open at this one thing. */
function OpenDiscussion({ card, chat, root, onClose, ...room }: OpenDiscussionProps) {
  const { messages, canWrite } = useChatPart(() => ({ messages: chat.messages, canWrite: !chat.readOnly }));
  const { window, isOpen, openMessage } = useChatTools({
    ...room,
    chat,
    messages,
    canWrite,
    canStay: canWrite,
    isFree: canWrite,
    begin: open => open(),
    showNewest() {
      onClose();
      requestTogetherChat({ owner: chat.publicKey, id: chat.target });
    },
    afterwards: nothing,
  });
  const wasOpen = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is opened once, and ends as soon as nothing is open any more
  useLayoutEffect(() => {
    if (isOpen) wasOpen.current = true;
    else if (wasOpen.current) onClose();
    else openMessage(root);
  }, [isOpen]);
  useEffect(() => {
    chat.setVisible(true);
    return () => chat.setVisible(false);
  }, [chat]);
  return isOpen ? window : <WaitingPage card={card} isLoading onClose={onClose} />;
}

const nothing = () => {};

const styles = StyleSheet.create({
  waiting: { alignItems: 'center', justifyContent: 'center', gap: uiSize(14), minHeight: uiSize(180) },
  text: { fontSize: uiSize(15), textAlign: 'center' },
});
