/*
 * Shows the state of the server connection as a coloured dot with a text, drawn again only when
 * the hub's `server` value or the sign-in offer changes. The state `unauthorized` is handled first
 * and has no dot: it becomes a button if a new sign-in is on offer, and a notice otherwise. The
 * other states go through the two tables, each with a fallback.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import type { ServerState } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { useHub } from './messenger-context';
import { useSignInOffer } from './sign-in-offer';

const REFUSED = '#ce5465';

/**
 * States left out get the grey of the fallback: `unconfigured` has a text of its own below, but no
 * colour here.
 */
const dots: { [state in ServerState]?: string } = { online: '#269b75', offline: REFUSED, deleted: REFUSED };
const texts: { [state in ServerState]?: string } = {
  online: 'Сервер доступен',
  unconfigured: 'Этот телефон ещё не подключён',
  offline: 'Нет связи с сервером · пробуем снова',
  deleted: 'Ваш аккаунт удалён',
};

type ServerStatusProps = { compact?: boolean; onHeader?: boolean; textSize?: number };

/** A line that tells whether the server answers. */
export function ServerStatus({ compact = false, onHeader = false, textSize = 13 }: ServerStatusProps) {
  // Before there is a hub, the state counts as `checking`, which neither table lists, so the line
  // shows a grey dot and says that the connection is being checked.
  const state = useHub(hub => hub?.server ?? 'checking');
  const signInOffer = useSignInOffer();
  const fontSize = uiSize(textSize);
  const paddingVertical = uiSize(onHeader || compact ? 1 : 3);
  // Has to come before the plain `unauthorized` case, which would otherwise hide the button that
  // leads to the password.
  if (state === 'unauthorized' && signInOffer) {
    return (
      <Pressable accessibilityRole="button" hitSlop={uiSize(12)} onPress={signInOffer.accept}>
        <SectionText style={[styles.link, { fontSize, paddingVertical, color: REFUSED }]}>
          {t('Войти ещё раз')}
        </SectionText>
      </Pressable>
    );
  }
  if (state === 'unauthorized') {
    return (
      <TransientNotice style={{ fontSize, paddingVertical, color: REFUSED }}>
        {t('Сервер ответил, но доступ профиля не подтверждён')}
      </TransientNotice>
    );
  }
  return (
    <View style={[styles.row, { paddingVertical }]}>
      <View style={[styles.dot, { backgroundColor: dots[state] ?? '#aaa1b5' }]} />
      <SectionText
        accessibilityLiveRegion="polite"
        style={[styles.text, { fontSize, color: onHeader ? colors.headerMuted : colors.muted }]}
      >
        {t(texts[state] ?? 'Проверяем связь с сервером…')}
      </SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(7) },
  dot: { width: uiSize(8), height: uiSize(8), borderRadius: uiSize(4) },
  text: { flexShrink: 1 },
  link: { textDecorationLine: 'underline' },
});
