import { Pressable, StyleSheet, View } from 'react-native';
import { presenceLabel } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import { canCall } from '@/screens/calls/place-call';
import { useHub } from '@/screens/shell/messenger-context';
import { ServerStatus } from '@/screens/shell/server-status';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { Avatar } from '@/ui/kit/people/avatar';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type ChatHeaderProps = {
  contact: Contact;
  isTyping: boolean;
  isSearchOpen: boolean;
  canSearch: boolean;
  onBack: () => void;
  /** Shows who the other one is. */
  onProfile: () => void;
  onSearch: () => void;
  onCall: (isVideo: boolean) => void;
};

/** Who the other one is, and whether they are there. */
export function ChatHeader(props: ChatHeaderProps) {
  const { contact, isTyping, isSearchOpen, canSearch, onBack, onProfile, onSearch, onCall } = props;
  useLanguage();
  return (
    <View style={styles.header}>
      <View style={styles.line}>
        <HeaderButton label={t('К списку собеседников')} icon="back" onPress={onBack} />
        {/* A finger finds the whole line, everybody else the picture: the name stays a heading. */}
        <Pressable accessible={false} tabIndex={-1} onPress={onProfile} style={styles.person}>
          <Pressable accessibilityRole="button" accessibilityLabel={t('Профиль контакта')} onPress={onProfile}>
            <Avatar name={contact.name} photo={contact.photo || contact.profilePhoto} size={chatUiSize(44)} />
          </Pressable>
          <View style={styles.words}>
            <SectionText accessibilityRole="header" numberOfLines={1} style={[styles.name, { color: colors.ink }]}>
              {contact.name}
            </SectionText>
            <Presence contact={contact} isTyping={isTyping} />
          </View>
        </Pressable>
        {!contact.service && <CallButtons peer={contact.publicKey} onCall={onCall} />}
      </View>
      <View style={[styles.line, styles.second]}>
        <ServerStatus compact />
        {!isSearchOpen && (
          <HeaderButton
            label={t('Поиск в переписке')}
            icon="search"
            size={19}
            disabled={!canSearch}
            onPress={onSearch}
          />
        )}
      </View>
    </View>
  );
}

/** Drawn by itself: somebody's coming and going is no reason to draw the chat again. */
function Presence({ contact, isTyping }: { contact: Contact; isTyping: boolean }) {
  useLanguage();
  const { publicKey, service } = contact;
  const label = useHub(hub => {
    const presence = hub?.blocked.has(publicKey) ? undefined : hub?.presence.get(publicKey);
    return presenceLabel(presence, hub?.server);
  });
  return (
    <SectionText numberOfLines={2} style={[styles.presence, { color: isTyping ? colors.blue : colors.muted }]}>
      {isTyping ? t('пишет сообщение') : service === 'support' ? t('В сети') : label}
    </SectionText>
  );
}

function CallButtons({ peer, onCall }: { peer: string; onCall: (isVideo: boolean) => void }) {
  useLanguage();
  // During a call with them the buttons lead back to it.
  const isReachable = useHub(hub => canCall(hub, peer) || (hub !== undefined && hub.active === peer));
  return (
    <>
      <HeaderButton label={t('Видеозвонок')} icon="video" disabled={!isReachable} onPress={() => onCall(true)} />
      <HeaderButton
        label={t('Позвонить')}
        icon="phone"
        size={22}
        disabled={!isReachable}
        onPress={() => onCall(false)}
      />
    </>
  );
}

type HeaderButtonProps = { label: string; icon: IconName; size?: number; disabled?: boolean; onPress: () => void };

function HeaderButton({ label, icon, size = 24, disabled = false, onPress }: HeaderButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityState={{ disabled }}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && { opacity: 0.4 }]}
    >
      <Icon name={icon} size={size} color={colors.ink} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  header: { paddingHorizontal: chatUiSize(6) },
  line: { flexDirection: 'row', alignItems: 'center' },
  second: { justifyContent: 'space-between', height: chatUiSize(28), paddingLeft: chatUiSize(12) },
  person: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: chatUiSize(10) },
  words: { flex: 1 },
  name: { fontSize: chatUiSize(20), fontWeight: '600' },
  presence: { fontSize: chatUiSize(12) },
  button: { width: chatUiSize(44), height: chatUiSize(44), alignItems: 'center', justifyContent: 'center' },
});
