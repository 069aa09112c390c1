import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { lastSeenLabel } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { useHub } from '@/screens/shell/messenger-context';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

const TICK_MS = 15_000;
const DOT = uiSize(11);

const Now = createContext(0);

/** The clock by which the presence lines inside say how long somebody has been away. */
export function PresenceClock({ children }: { children: ReactNode }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, []);
  return <Now.Provider value={now}>{children}</Now.Provider>;
}

function usePresenceText({ publicKey, service }: Contact): string {
  const now = useContext(Now);
  return useHub(hub => {
    if (service === 'support') return t('В сети');
    if (hub?.blocked.has(publicKey)) return t('В чёрном списке');
    const presence = hub?.presence.get(publicKey);
    return isThere(hub, publicKey) ? t('в сети') : lastSeenLabel(presence, now);
  });
}

function isThere(hub: Messenger | undefined, publicKey: string): boolean {
  const state = hub?.presence.get(publicKey)?.state;
  return hub?.server === 'online' && (state === 'online' || state === 'busy');
}

export function PresenceLine({ contact, isCentred }: { contact: Contact; isCentred: boolean }) {
  return (
    <StatusText testID="contact-presence" isCentred={isCentred}>
      {usePresenceText(contact)}
    </StatusText>
  );
}

/** Below a name; of a card it may take two lines. */
export function StatusText({ isCentred, ...text }: { isCentred: boolean; testID?: string; children: string }) {
  return (
    <SectionText
      {...text}
      numberOfLines={isCentred ? 2 : 1}
      style={[styles.line, isCentred && styles.centred, { color: colors.muted }]}
    />
  );
}

/** Whether a contact is there: a dot on the edge of their round picture, which is `size` wide. */
export function PresenceDot({ contact, size }: { contact: Contact; size: number }) {
  const { publicKey, service } = contact;
  const state = useHub(hub => (isThere(hub, publicKey) ? hub?.presence.get(publicKey)?.state : undefined));
  const isOnline = service === 'support' || state === 'online';
  const backgroundColor = isOnline ? colors.green : state === 'busy' ? '#e5a44d' : '#bfccda';
  const inset = (size * (1 - Math.SQRT1_2) - DOT) / 2;
  const text = usePresenceText(contact);
  return (
    <View
      // What stands for "nobody knows" means nothing to the ear.
      {...(text !== '-' && { role: 'img', 'aria-label': text })}
      style={[styles.dot, { right: inset, bottom: inset, backgroundColor }]}
    />
  );
}

const styles = StyleSheet.create({
  line: { fontSize: uiSize(12.5), lineHeight: uiSize(17) },
  centred: { textAlign: 'center' },
  dot: {
    position: 'absolute',
    width: DOT,
    height: DOT,
    borderRadius: DOT / 2,
    borderWidth: uiSize(2),
    borderColor: '#ffffff',
  },
});
