import { useContext } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { t } from '@/core/i18n/language';
import { surpriseSummary } from '@/model/activities/experiment/surprise';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { PhotoPointThread } from '@/model/activities/photo-point/thread-record';
import type { TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { type PhotoPointCard, PhotoPointMessage } from '../photo-point/message-card';
import { Photo } from '../photo-point/photo';
import { photoPointCard } from '../photo-point/thread-card';
import { useNewEntries } from '../seen/use-seen';
import { TogetherPlayMessage } from '../surprise/cards/play-message';
import { discussionThread } from './shared-activities';
import { useTogetherSharedCard } from './use-shared-card';

type SharedCardProps = { entry: ToolEntry; onOpen: () => void };

/** Shows in a personal chat what several people talk about in a room of its own. */
export function TogetherSharedCard({ entry, onOpen }: SharedCardProps) {
  const { card, chat, discussion, isLoading, nameOf, members } = useTogetherSharedCard(entry);
  const [unread = 0] = useNewEntries(chat && discussion ? [discussionThread(chat, discussion)] : []);
  if (!card) return null;
  if (!chat || !discussion) return <WaitingCard card={card} isLoading={isLoading} onOpen={onOpen} />;
  const { root, photoThread, surpriseThread } = discussion;
  if (photoThread) {
    return (
      <PhotoCard chat={chat} thread={photoThread} card={photoPointCard(photoThread, unread, nameOf)} onOpen={onOpen} />
    );
  }
  return (
    <TogetherPlayMessage
      entry={root}
      onOpen={onOpen}
      organizerName={nameOf(root.author)}
      surpriseSummary={surpriseSummary({ ...surpriseThread, participants: members }, unread, chat.publicKey)}
    />
  );
}

type PhotoCardProps = {
  chat: GroupConversation;
  thread: PhotoPointThread;
  card: PhotoPointCard;
  onOpen: () => void;
};

function PhotoCard({ chat, thread, card, onOpen }: PhotoCardProps) {
  const press = useInnerPress(onOpen);
  const { root, comparison } = thread;
  return (
    <View
      testID="together-shared-photo-card"
      style={[styles.photoCard, { backgroundColor: warmTogetherPalette().paper }]}
    >
      <Pressable
        {...press}
        accessibilityRole="button"
        accessibilityLabel={t('Открыть «Покажи где»')}
        style={[styles.photos, comparison && styles.compared]}
      >
        <Photo chat={chat} message={root.message} style={styles.photo} />
        {comparison && <Photo chat={chat} message={comparison.message} style={styles.photo} />}
      </Pressable>
      <PhotoPointMessage card={card} onPress={onOpen} />
    </View>
  );
}

type WaitingCardProps = { card: TogetherSharedCardRecord; isLoading: boolean; onOpen: () => void };

/** What the card says as long as nothing of the room is here, or when it is gone. */
function WaitingCard({ card, isLoading, onOpen }: WaitingCardProps) {
  const press = useInnerPress(onOpen);
  const disabled = !useContext(CanOpenTools);
  const { accent, onAccent, ink, muted } = warmTogetherPalette();
  return (
    <View style={styles.card}>
      <SectionText style={[styles.tool, { color: accent }]}>
        {t(card.tool === 'point' ? 'Покажи где' : 'Сговорились')}
      </SectionText>
      <SectionText style={[styles.title, { color: ink }]}>{card.title}</SectionText>
      <View style={styles.row}>
        {isLoading && <ActivityIndicator size="small" color={muted} />}
        <SectionText style={[styles.state, { color: muted }]}>
          {t(isLoading ? 'Загружаем обсуждение…' : 'Обсуждение сейчас недоступно')}
        </SectionText>
      </View>
      <View style={[styles.row, styles.end]}>
        <Pressable
          {...press}
          accessibilityRole="button"
          accessibilityLabel={t('Открыть')}
          accessibilityState={{ disabled }}
          style={[styles.button, { backgroundColor: accent }, disabled && styles.faded]}
        >
          <SectionText style={{ color: onAccent }}>{`${t('Открыть')} ↗`}</SectionText>
        </Pressable>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  photoCard: {
    width: chatUiSize(340),
    maxWidth: '100%',
    minWidth: chatUiSize(220),
    borderRadius: 16,
    overflow: 'hidden',
  },
  photos: { flexDirection: 'row', gap: 2, height: chatUiSize(180) },
  compared: { height: chatUiSize(140) },
  photo: { flex: 1 },
  card: { minWidth: chatUiSize(220), gap: chatUiSize(6) },
  tool: { fontSize: chatUiSize(12), fontWeight: '600' },
  title: { fontSize: chatUiSize(16), fontWeight: '600' },
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(8) },
  end: { justifyContent: 'flex-end' },
  state: { flexShrink: 1, fontSize: chatUiSize(12) },
  button: {
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(14),
    borderRadius: chatUiSize(18),
  },
  faded: { opacity: 0.5 },
});
