/*
 * Shows an invitation to open a letter together and follows it when pressed. The card and the
 * press resolve the invitation with the same lookup, the card from the state it subscribes to and
 * the press from the state of that moment. If no letter is found, the card says so in place of the
 * title and the press does nothing.
 */
import { StyleSheet, View } from 'react-native';
import { openSocial, type SocialRuntimeState, socialRuntime } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { callEnvelopeLetter } from '@/model/calls/call-envelope';
import { socialLetterRef } from '@/model/letters/social-letter';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type JointEnvelopeInvitationProps = { invite: TogetherEnvelopeRef; peer: string };

/** Somebody waits at a letter, and says so in the chat. */
export function JointEnvelopeInvitation({ invite, peer }: JointEnvelopeInvitationProps) {
  // Picks the title rather than the letter: a string compares equal as long as its text does,
  // whatever else changes in the state.
  const title = useSocialRuntime(state => letterOf(state, invite, peer)?.title);
  return (
    <View style={styles.row}>
      <Icon name="envelope" size={28} color={colors.blue} />
      <View style={styles.words}>
        <SectionText style={[styles.text, { color: colors.ink }]}>
          {t('Приглашение открыть конверт вместе')}
        </SectionText>
        <SectionText style={[styles.text, styles.title, { color: title ? colors.blue : colors.muted }]}>
          {title ?? t('Конверт уже недоступен.')}
        </SectionText>
      </View>
    </View>
  );
}

export function openInvitation(invite: TogetherEnvelopeRef, peer: string): void {
  // Looked up anew, since the press may come long after the card was drawn and the letter may be
  // gone by then.
  const letter = letterOf(socialRuntime.current(), invite, peer);
  if (letter) openSocial(peer, socialLetterRef(letter), 'together');
}

/**
 * Without a letterOwner the answer is undefined, just as for a letter that isn't found, so both
 * callers need only one check.
 */
const letterOf = ({ letterOwner, letters }: SocialRuntimeState, invite: TogetherEnvelopeRef, peer: string) =>
  letterOwner ? callEnvelopeLetter(invite, letterOwner, peer, letters) : undefined;

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(10), padding: chatUiSize(4) },
  words: { flexShrink: 1, gap: chatUiSize(2) },
  text: { fontSize: chatUiSize(15) },
  title: { fontWeight: '600' },
});
