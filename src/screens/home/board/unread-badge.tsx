import { StyleSheet, View } from 'react-native';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import type { HomeAlertCounts } from '@/chat/personal/messenger/home-alerts';
import { t } from '@/core/i18n/language';
import { useHub } from '@/screens/shell/messenger-context';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { WrappingRow } from '@/ui/kit/light/wrapping-row';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { UnreadPulse } from './unread-pulse';

const BLUE = '#229bff';
const RED = '#d93e4b';
const GAP = uiSize(5);

type BadgeKind = keyof HomeAlertCounts | 'letters';

const kinds: { readonly [kind in BadgeKind]: { label: string; icon: IconName; color: string } } = {
  text: { label: 'Непрочитанных сообщений: ', icon: 'envelope', color: BLUE },
  voice: { label: 'Непрослушанных голосовых: ', icon: 'speaker', color: BLUE },
  missed: { label: 'Пропущенных звонков: ', icon: 'phone', color: RED },
  letters: { label: 'Уведомлений о конвертах: ', icon: 'diamond', color: BLUE },
};

type UnreadBadgeProps = { kind: BadgeKind; count: number; compact: boolean };

/** How much of one kind a contact has sent that the user hasn't looked at. */
export function UnreadBadge({ kind, count, compact }: UnreadBadgeProps) {
  const { label, icon, color } = kinds[kind];
  const size = compact ? 20 : 22;
  return (
    <View accessible role="img" aria-label={t(label) + count} style={[styles.badge, compact && styles.compact]}>
      <View>
        {kind === 'text' && <UnreadPulse />}
        <Icon name={icon} size={size} color={color} />
      </View>
      <SectionText style={[styles.count, compact && styles.compactCount, { backgroundColor: color }]}>
        {count}
      </SectionText>
    </View>
  );
}

type UnreadBadgesProps = {
  peer: string;
  compact: boolean;
  /** They give their room away, but a finger that holds one keeps it. */
  isHidden: boolean;
};

/** All badges of a contact. One more message draws these alone. */
export function UnreadBadges({ peer, compact, isHidden }: UnreadBadgesProps) {
  const alerts = useHub(hub => {
    const { text = 0, voice = 0, missed = 0 } = hub?.alerts.homeAlerts(peer) ?? {};
    return { text, voice, missed };
  });
  const letters = useSocialRuntime(({ envelopeCounts }) => envelopeCounts.get(peer) ?? 0);
  const counts = { ...alerts, letters };
  const present = (Object.keys(kinds) as BadgeKind[]).filter(kind => counts[kind] > 0);
  if (!present.length) return null;
  return (
    <WrappingRow gap={GAP} style={[compact ? styles.underName : styles.atEnd, isHidden && styles.hidden]}>
      {present.map(kind => (
        <UnreadBadge key={kind} kind={kind} count={counts[kind]} compact={compact} />
      ))}
    </WrappingRow>
  );
}

const styles = StyleSheet.create({
  underName: { justifyContent: 'center', marginTop: uiSize(4) },
  atEnd: { justifyContent: 'flex-end', maxWidth: '55%' },
  hidden: { display: 'none' },
  badge: { flexDirection: 'row', alignItems: 'center', flexShrink: 0, gap: uiSize(5), marginBottom: GAP },
  compact: { gap: uiSize(3) },
  count: {
    minWidth: uiSize(20),
    paddingHorizontal: uiSize(6),
    paddingVertical: uiSize(2),
    borderRadius: uiSize(10),
    overflow: 'hidden',
    textAlign: 'center',
    fontSize: uiSize(11),
    lineHeight: uiSize(13),
    fontWeight: '700',
    color: '#ffffff',
  },
  compactCount: { minWidth: uiSize(18), paddingHorizontal: uiSize(5) },
});
