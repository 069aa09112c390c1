import { Pressable, StyleSheet, View } from 'react-native';
import { systemNotice, t } from '@/core/i18n/language';
import { isConnectionNotice, visibleError } from '@/core/i18n/readable-errors';
import { useNoticeVisible } from '@/core/i18n/use-notice-visible';
import { useHub } from '@/screens/shell/messenger-context';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NotificationSoundPolicySync } from './background-policy-notice';

const TOAST_MS = 30_000;

/**
 * What the messenger has to say, above all screens, which make room for it. That the connection is lost is told by the line
 * of the server.
 */
export function RuntimeNotices({ error }: { error: string }) {
  const notice = visibleError(error);
  return (
    <View style={styles.notices}>
      <Toast />
      <GoneContacts />
      <NotificationSoundPolicySync />
      {notice !== '' && !isConnectionNotice(notice, t) && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(notice)}
        </TransientNotice>
      )}
    </View>
  );
}

function Toast() {
  const { text, revision, hub } = useHub(hub => ({
    // That a message came is shown where the chats are listed.
    text: hub?.toast.messagePeer === undefined ? hub?.toast.text : '',
    revision: hub?.toast.revision,
    hub,
  }));
  const shown = text && !isConnectionNotice(text, t) ? systemNotice(text) : '';
  const isFresh = useNoticeVisible(shown && `${revision}:${shown}`, TOAST_MS);
  if (!shown || !isFresh) return null;
  return (
    <Pressable accessibilityRole="button" onPress={() => hub?.dismissToast()} style={g.card}>
      <SectionText accessibilityLiveRegion="polite" style={g.body}>
        {shown} <SectionText style={g.small}>{t('· Скрыть')}</SectionText>
      </SectionText>
    </Pressable>
  );
}

/** It stays until it was seen: the chat is gone, and nothing else tells why. */
function GoneContacts() {
  const { names, hub } = useHub(hub => ({ names: hub?.removal.goneNames.join(', '), hub }));
  if (!names) return null;
  return (
    <Pressable accessibilityRole="button" onPress={() => hub?.removal.dismissGone()} style={g.card}>
      <SectionText accessibilityLiveRegion="polite" style={g.body}>
        {t('Больше не в контактах: {0}. Переписка удалена у вас обоих.', [names])}{' '}
        <SectionText style={g.small}>{t('· Скрыть')}</SectionText>
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  // An open chat reaches up behind it, as it does behind the status bar.
  notices: { zIndex: 1000, width: '100%', maxWidth: uiSize(540), alignSelf: 'center' },
});
