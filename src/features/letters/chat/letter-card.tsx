/*
 * Draws one letter as a small card in the chat, worded after the news it tells. A press opens the
 * letters and a long press opens the sheet of actions; the sheet and the notice under the card
 * share the state of one useEnvelopeActions. Two watchers measure the same view: one marks a
 * received letter as seen, the other waits for the news of an opening to come into sight and then
 * sets off the confetti.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { openSocial } from '@/chat/letters/social-runtime';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { useCancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { EnvelopeActionSheet } from '../actions/action-sheet';
import { useEnvelopeSeen, useSight } from '../actions/seen-tracking';
import { useEnvelopeActions } from '../actions/use-envelope-actions';
import { EnvelopeCelebration } from '../celebration/envelope-celebration';

/** What a chat tells of a letter: it came, the other one saw it or can't take it, or both have opened it. */
export type LetterNews = 'received' | 'seen' | 'declined' | 'opened';

type SupportChatCardProps = {
  letter: SocialLetter;
  news: LetterNews;
  /** What the contact is called. */
  name: string;
  /** Lies over the sign. */
  children?: ReactNode;
};

/**
 * A letter in the chat with whoever wrote or gets it. One that its reader hasn't opened leads them to their mailbox; any other
 * leads to the letter itself, which isn't on the page that the mailbox begins with.
 */
export function SupportChatCard({ letter, news, name, children }: SupportChatCardProps) {
  // Both watchers measure this view. It is kept from collapsing below, as Android may otherwise
  // flatten it away and leave nothing to measure.
  const card = useRef<View>(null);
  // Given no onFavorite, so a joint letter follows the rules of a chat when it is removed. A
  // support letter follows those of a mailbox even here, because of its mode.
  const actions = useEnvelopeActions(letter);
  const { peer, from, mode, title, openedAt } = letter;
  // Judged by the letter and not by the news, so one from the contact that was declined counts as
  // unopened too.
  const isUnopened = from === 'peer' && openedAt === undefined;
  const isOpened = news === 'opened';
  // Turns true once and stays so for as long as the card is mounted. That ends the second watcher
  // and gives the celebration its event; whether the confetti really flies is up to the claim made
  // there.
  const [isOpeningSeen, setOpeningSeen] = useState(false);
  // The other kinds of news never mark the letter, even if their cards are in sight.
  useEnvelopeSeen(card, letter, news === 'received');
  // Keeps the confetti from being claimed and spent on a card that is mounted but out of sight.
  useSight(card, isOpened && !isOpeningSeen, () => setOpeningSeen(true));
  return (
    <View ref={card} collapsable={false} style={styles.place}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={`${told(news, mode, name)} ${title}`}
        accessibilityActions={[{ name: 'longpress', label: t('Действия с конвертом') }]}
        onAccessibilityAction={() => actions.open()}
        onPressIn={useCancelBackgroundHold()}
        onPress={() => openSocial(peer, isUnopened ? undefined : socialLetterRef(letter), mode)}
        onLongPress={() => actions.open()}
        style={({ pressed }) => [looks.card, pressed && styles.pressed]}
      >
        <View style={looks.sign}>
          <SectionText style={looks.mark}>{isOpened ? '◇' : '✉'}</SectionText>
          {children}
        </View>
        <View style={styles.words}>
          <SectionText style={looks.news}>{told(news, mode, name)}</SectionText>
          <SectionText numberOfLines={1} style={looks.title}>
            {title}
          </SectionText>
        </View>
      </Pressable>
      {actions.notice && (
        <TransientNotice key={actions.notice.id} accessibilityRole="alert" style={g.error}>
          {t(visibleError(actions.notice.text))}
        </TransientNotice>
      )}
      <EnvelopeActionSheet letter={letter} actions={actions} />
      <EnvelopeCelebration event={isOpeningSeen ? socialLetterRef(letter) : undefined} surface="chat" />
    </View>
  );
}

/**
 * The mode matters to 'received' alone, where a joint letter is announced as a surprise and a
 * support one as left for the reader. There is no default on purpose of the types: with strict
 * checks, a new kind of LetterNews without a case here fails to compile.
 */
function told(news: LetterNews, mode: SocialLetter['mode'], name: string): string {
  switch (news) {
    case 'seen':
      return t('Конверт доставлен: {0} увидел(а) сообщение о сюрпризе или конверт.', [name]);
    case 'declined':
      return t('К сожалению, {0} не может принять ваш подарок.', [name]);
    case 'opened':
      return t('Вторая половинка открыта');
    case 'received':
      return t(mode === 'together' ? 'Для вас есть конверт с сюрпризом' : 'Вам оставили конверт');
  }
}

/**
 * Colors are read inside the function, so styles that need them belong here and the rest in
 * `styles`. The sign clips what it holds, which keeps a glint passed as children within its
 * rounded corners.
 */
const looks = themedStyles(() => ({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(10),
    padding: chatUiSize(9),
    borderWidth: 1,
    borderColor: colors.line,
    borderRadius: chatUiSize(16),
    backgroundColor: colors.surface,
  },
  sign: {
    width: chatUiSize(38),
    height: chatUiSize(38),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(11),
    overflow: 'hidden',
    backgroundColor: colors.blueLight,
  },
  mark: { fontSize: chatUiSize(20), color: colors.blue },
  news: { fontSize: chatUiSize(12), color: colors.muted },
  title: { fontSize: chatUiSize(15), fontWeight: '600', color: colors.blue, textDecorationLine: 'underline' },
}));

const styles = StyleSheet.create({
  place: { width: chatUiSize(290), maxWidth: '95%', alignSelf: 'flex-start' },
  pressed: { opacity: 0.8 },
  words: { flex: 1, gap: chatUiSize(2) },
});
