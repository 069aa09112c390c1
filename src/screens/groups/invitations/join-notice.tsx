import { useEffect, useMemo } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { usePart } from '@/basics/use-part';
import { requestTogetherChat } from '@/chat/chat-requests';
import { createGroupInvitations, type GroupInvitation, type GroupInvitations } from '@/chat/groups/runtime/invitations';
import { useGroups, watchGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { arriveAtChat } from '@/screens/shell/arrivals';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { cardLooks } from '@/ui/kit/windows/card-looks';
import { mediaViewerCount, useAppVisible } from '@/ui/kit/windows/chat-cover';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { Unasked } from '@/ui/kit/windows/unasked';
import { colors } from '@/ui/theme/themed-styles';

/** Asks the user into groups, and tells what became of the own invitations. During a call it waits. */
export function GroupJoinNotice() {
  const hub = useGroups(groups => groups.hub);
  const invitations = useMemo(() => hub && createGroupInvitations(hub, watchGroups), [hub]);
  const isVisible = useAppVisible();
  const isOnCall = useHub(messenger => messenger?.calls.active !== undefined);
  // There is no way around an answer: without the server, nobody would get past this window.
  const isOnline = useGroups(groups => !!groups.hub?.online);
  useEffect(() => (isVisible ? invitations?.follow() : undefined), [invitations, isVisible]);
  return invitations && isVisible && isOnline && !isOnCall ? <Notice invitations={invitations} /> : null;
}

function Notice({ invitations }: { invitations: GroupInvitations }) {
  const owner = useHub(messenger => messenger?.publicKey);
  const { shown, isAnswering, error } = usePart(invitations, state => state);
  const [invitation] = shown;
  if (!invitation) return null;
  const names = shown.flatMap(({ peerName }) => peerName || []).join(', ');
  const answer = async (accept: boolean) => {
    // A window below this one stays as it is.
    const isAlone = mediaViewerCount() === 1;
    const joined = await invitations.answer(accept);
    if (!joined || !isAlone || !owner) return;
    arriveAtChat(invitation.title, () => requestTogetherChat({ owner, id: `group:${joined}` }));
  };
  return (
    <InvitationWindow
      invitation={invitation}
      names={names}
      isBusy={isAnswering}
      error={error}
      onAnswer={accept => void answer(accept)}
    />
  );
}

type InvitationWindowProps = {
  invitation: GroupInvitation;
  /** Whoever asks, or those who were asked. */
  names: string;
  isBusy: boolean;
  /** Still to be translated. */
  error: string;
  onAnswer: (accept: boolean) => void;
};

/** There is no way around an answer. */
function InvitationWindow({ invitation, names, isBusy, error, onAnswer }: InvitationWindowProps) {
  const { title, direction } = invitation;
  return (
    <SequencedModal transparent animationType="fade" onRequestClose={() => {}}>
      <Unasked>
        <View aria-modal style={[cardLooks.room, styles.dimmed]}>
          <View style={cardLooks.card}>
            <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
              <Icon name="people" size={40} color={colors.blue} />
              <SectionText accessibilityRole="header" style={[g.heading, styles.text]}>
                {headerOf(invitation)}
              </SectionText>
              <SectionText style={[g.label, styles.text]}>{title}</SectionText>
              {names !== '' && <SectionText style={[g.body, styles.text]}>{names}</SectionText>}
              {error !== '' && (
                <SectionText accessibilityRole="alert" style={[g.error, styles.text]}>
                  {t(error)}
                </SectionText>
              )}
              <View style={styles.buttons}>
                <Button disabled={isBusy} onPress={() => onAnswer(true)}>
                  {direction === 'incoming' ? t('Принять') : t('Понятно')}
                </Button>
                {direction === 'incoming' && (
                  <Button secondary disabled={isBusy} onPress={() => onAnswer(false)}>
                    {t('Отклонить')}
                  </Button>
                )}
              </View>
            </ScrollView>
          </View>
        </View>
      </Unasked>
    </SequencedModal>
  );
}

function headerOf({ direction, state }: GroupInvitation): string {
  if (direction === 'incoming') return t('Приглашение в группу');
  if (state === 'pending') return t('Ожидаем подтверждения');
  if (state === 'accepted') return t('Приглашение принято');
  return state === 'declined' ? t('Приглашение отклонено') : t('Приглашение отменено');
}

const styles = StyleSheet.create({
  dimmed: { backgroundColor: '#102b4480' },
  scroll: { flexGrow: 0 },
  content: { alignItems: 'center', gap: uiSize(10), padding: uiSize(20) },
  text: { textAlign: 'center' },
  buttons: { alignSelf: 'stretch', gap: uiSize(10), marginTop: uiSize(6) },
});
