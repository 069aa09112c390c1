import { useContext } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { challengeSummary } from '@/model/activities/challenge/presentation';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

export type ChallengeCardProps = {
  thread: ChallengeThread;
  /** Has its photo or film. */
  chat: OpenChat;
  onOpen: () => void;
  authorName: (publicKey: string) => string;
  /** The message that ended it, and not the one that began it. */
  completion: boolean;
};

/** Says how far a challenge has come, and opens it. */
export function ChallengeCard({ thread, onOpen, completion }: ChallengeCardProps) {
  useLanguage();
  const press = useInnerPress(onOpen);
  const disabled = !useContext(CanOpenTools);
  const { title, completed, total } = challengeSummary(thread);
  return (
    <Pressable
      {...press}
      testID={completion ? 'challenge-completion-card' : 'challenge-root-card'}
      accessibilityRole="button"
      accessibilityLabel={`${t(completion ? 'Челендж завершён' : 'Челендж')}: ${title}`}
      accessibilityState={{ disabled }}
      style={[styles.card, disabled && styles.faded]}
    >
      <SectionText style={{ color: colors.muted }}>{t(completion ? 'Челендж завершён' : 'Челендж')}</SectionText>
      <SectionText style={[styles.title, { color: colors.ink }]}>{title}</SectionText>
      <SectionText style={{ color: colors.muted }}>{`${completed} / ${total}`}</SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { gap: chatUiSize(5), minWidth: chatUiSize(220) },
  faded: { opacity: 0.5 },
  title: { fontSize: chatUiSize(17), fontWeight: '700' },
});
