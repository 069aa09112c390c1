/*
 * Draws the message in a chat that stands for a challenge, in one of two forms: a short note that
 * it is finished, or the full card with its first step, progress and what to do next. Both forms
 * share one set of button props and open the same challenge. The words and the emphasis of the
 * full card come from a helper that weighs the thread against the user's own key; nothing is
 * stored here.
 */
import { useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { challengeSummary } from '@/model/activities/challenge/presentation';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { canContributeChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor } from '@/model/activities/chat-steps';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { useChallengeLook } from './look/challenge-look';
import { ChallengeSurface } from './look/surface';
import { StepStill } from './media/step-medium';
import { hasAnswered } from './sending/send-challenge';

/**
 * The card takes its thread as a finished value and watches nothing itself, so whoever draws it
 * has to pass a new thread when the challenge moves on.
 */
export type ChallengeCardProps = {
  /**
   * The source of title, counts, first step and turn.
   */
  thread: ChallengeThread;
  /** Has its photo or film. */
  chat: OpenChat;
  onOpen: () => void;
  /**
   * Given the key of whoever made the first step, returns the name to show above the description.
   */
  authorName: (publicKey: string) => string;
  /** The message that ended it, and not the one that began it. */
  completion: boolean;
};

/** Says how far a challenge has come, and opens it. */
export function ChallengeCard(props: ChallengeCardProps) {
  const { thread, chat, onOpen, authorName, completion } = props;
  const { ink, muted, accent, primaryInk } = useChallengeLook();
  const press = useInnerPress(onOpen);
  // The context says whether tools may be opened from here. If not, the card fades to half opacity
  // and screen readers hear that it is disabled.
  const disabled = !useContext(CanOpenTools);
  const { title, completed, total } = challengeSummary(thread);
  const { root } = thread;
  // The chat's publicKey is the user's own key here: it is compared with step authors to find out
  // whose turn it is.
  const { state, action, isOwnTurn } = standing(thread, chat.publicKey);
  // With 2 of 5 steps done this begins "2 / 5 · ". The same text is shown on the card and read out
  // in its label.
  const progress = `${completed} / ${total} · ${t('выполнили')}`;
  // Shared by both forms, so that press handling and disabled state can't drift apart. The const
  // assertion keeps the role a literal type, which Pressable requires.
  const button = {
    accessibilityRole: 'button',
    accessibilityState: { disabled },
    ...press,
  } as const;
  // Branches only after the hooks above have run, so a card whose completion flag changes between
  // draws still calls the same hooks.
  if (completion) {
    return (
      <Pressable
        {...button}
        testID="challenge-completion-card"
        accessibilityLabel={`${t('Челендж завершён')}: ${title}. ${t('Открыть челендж')}`}
        style={[styles.card, styles.row, disabled && styles.faded]}
      >
        <ChallengeSurface kind="selected" />
        <Icon name="check" size={24} color={accent} />
        <View style={styles.words}>
          <SectionText style={[styles.strong, { color: ink }]}>{t('Челендж завершён')}</SectionText>
          <SectionText numberOfLines={1} style={{ color: ink }}>
            {title}
          </SectionText>
        </View>
        <SectionText style={{ color: accent }}>↗</SectionText>
      </Pressable>
    );
  }
  // The label joins title, progress, state and action into one sentence for screen readers. The
  // state is given only there; sighted users see the action, on a primary surface if it is their
  // turn and a secondary one otherwise.
  return (
    <Pressable
      {...button}
      testID="challenge-root-card"
      accessibilityLabel={[`${t('Челендж')}: ${title}`, progress, state, action].join('. ')}
      style={[styles.card, disabled && styles.faded]}
    >
      <ChallengeSurface kind="row" />
      <View style={styles.row}>
        <Icon name="reel" size={19} color={accent} />
        <SectionText style={{ color: muted }}>{t('Челендж')}</SectionText>
      </View>
      <SectionText numberOfLines={2} style={[styles.title, { color: ink }]}>
        {title}
      </SectionText>
      <View style={styles.row}>
        <View style={styles.still}>
          <StepStill chat={chat} entry={root.entry} />
        </View>
        <View style={styles.words}>
          <SectionText numberOfLines={1} style={[styles.strong, { color: ink }]}>
            {authorName(stepAuthor(root))}
          </SectionText>
          <SectionText numberOfLines={3} style={[styles.small, { color: ink }]}>
            {root.packet.description}
          </SectionText>
          <SectionText style={[styles.small, { color: muted }]}>{progress}</SectionText>
        </View>
      </View>
      <View style={[styles.row, styles.action]}>
        <ChallengeSurface kind={isOwnTurn ? 'primary' : 'secondary'} />
        <SectionText numberOfLines={1} style={[styles.strong, { color: isOwnTurn ? primaryInk : ink }]}>
          {`${action} ↗`}
        </SectionText>
      </View>
    </Pressable>
  );
}

/** What a challenge asks of the user, and what they can do. */
function standing(thread: ChallengeThread, own: string) {
  // Summarised again from the thread, so that this helper needs nothing but the thread and a key.
  const { uncertain, finished, launched } = challengeSummary(thread);
  const isOwner = stepAuthor(thread.root) === own;
  const isOwnTurn = canContributeChallenge(thread, own);
  // The order of the cases is the rule: an uncertain thread says so even if it also counts as
  // finished, and a finished one no longer mentions turns. Whoever began it or has answered is
  // told their step is in the chain. Of the rest, those still present wait for their turn, and the
  // others are invited to watch.
  const state = uncertain
    ? 'Челендж ещё синхронизируется. Попробуйте чуть позже.'
    : finished
      ? 'Челендж завершён'
      : isOwnTurn
        ? 'Твоя очередь создавать радость'
        : isOwner || hasAnswered(thread, own)
          ? 'Твой шаг уже в цепочке'
          : thread.present.includes(own)
            ? 'Ждём твоей очереди'
            : 'Посмотри, как растёт наша цепочка';
  // A turn comes before all else. Otherwise only the owner of a challenge not yet launched
  // continues preparing it: an owner after the launch, or a member who waits, gets the plain
  // "open".
  const action = isOwnTurn ? 'Принять челендж' : launched || !isOwner ? 'Открыть челендж' : 'Продолжить подготовку';
  // The texts above are translation keys and are translated here, once the case is chosen.
  return { state: t(state), action: t(action), isOwnTurn };
}

/**
 * The zero minWidth on the words lets long text shrink beside the still instead of pushing the row
 * wider.
 */
const styles = StyleSheet.create({
  card: { gap: chatUiSize(8), minWidth: chatUiSize(260), padding: chatUiSize(12) },
  faded: { opacity: 0.5 },
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(8) },
  words: { flex: 1, minWidth: 0, gap: chatUiSize(2) },
  title: { fontSize: chatUiSize(18), fontWeight: '700' },
  strong: { fontWeight: '700' },
  small: { fontSize: chatUiSize(13) },
  still: { width: chatUiSize(108), height: chatUiSize(80), borderRadius: chatUiSize(10), overflow: 'hidden' },
  action: { minHeight: chatUiSize(44), justifyContent: 'center', paddingHorizontal: chatUiSize(14) },
});
