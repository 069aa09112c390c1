import { useEffect, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { codeList } from '@/account/invitations/code-list';
import { acceptInvitation } from '@/account/invitations/invitation-answer';
import { watchInvitationNotices } from '@/account/invitations/invitation-progress';
import { clearInvitationLink, pendingInvitationLink, watchInvitationLink } from '@/account/opening-link';
import { t } from '@/core/i18n/language';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { NOTICE_DURATION_MS } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NoticeLine } from '../look/notices';

/** Turns accepted codes into contacts while it is mounted, and shows above all screens what comes of them. */
export function InvitationRuntime() {
  const { hasAccount } = useSyncExternalStore(codeList.watch, codeList.snapshot);
  const token = useSyncExternalStore(watchInvitationLink, pendingInvitationLink);
  const isOnCall = useHub(hub => hub?.calls.active !== undefined);
  return (
    <>
      <Announcement isHeld={isOnCall} />
      {token && hasAccount && !isOnCall && <PendingInvitation key={token} token={token} />}
    </>
  );
}

/** The latest piece of news. During a call it waits. */
function Announcement({ isHeld }: { isHeld: boolean }) {
  const [news, setNews] = useState<{ text: string; name?: string }>();
  useEffect(() => watchInvitationNotices((text, name) => setNews({ text, name })), []);
  useEffect(() => {
    if (!news || isHeld) return;
    const timer = setTimeout(() => setNews(undefined), NOTICE_DURATION_MS);
    return () => clearTimeout(timer);
  }, [news, isHeld]);
  if (!news || isHeld) return null;
  return (
    <View style={[styles.place, styles.news]}>
      <View style={[g.card, styles.card, styles.line]}>
        <SectionText accessibilityLiveRegion="polite" style={[news.name ? g.good : g.error, styles.text]}>
          {t(news.text, [news.name ?? ''])}
        </SectionText>
        <Button compact secondary onPress={() => setNews(undefined)}>
          {t('Закрыть')}
        </Button>
      </View>
    </View>
  );
}

/** For somebody who came by an installation link: whoever sent it may send the code now. */
function PendingInvitation({ token }: { token: string }) {
  const [error, say] = useNotice();
  const { isBusy, run } = useTask();
  return (
    <View style={styles.place}>
      <View style={[g.card, styles.card]}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t('Вас пригласили в «RUVI»')}
        </SectionText>
        <SectionText style={g.small}>{t('Сообщите отправителю, что вы готовы получить код.')}</SectionText>
        <NoticeLine notice={error} />
        <Button compact disabled={isBusy} onPress={() => void run(() => acceptInvitation(token), say)}>
          {t('Принять приглашение и запросить код')}
        </Button>
        <Button
          compact
          secondary
          disabled={isBusy}
          onPress={() => void run(async () => void (await clearInvitationLink(token)), say)}
        >
          {t('Не сейчас')}
        </Button>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  // As wide as a page, in a large window, too.
  place: { padding: uiSize(8), alignItems: 'center', pointerEvents: 'box-none' },
  card: { width: '100%', maxWidth: uiSize(540), padding: uiSize(12) },
  // It leaves again by itself: until then no page moves for it, and every way back stays free.
  news: { position: 'absolute', bottom: uiSize(84), left: 0, right: 0, zIndex: 1000 },
  line: { flexDirection: 'row', alignItems: 'center' },
  text: { flex: 1 },
});
