import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { AccountBackup } from '@/account/vault/account-backup';
import { t } from '@/core/i18n/language';
import { isConnectionNotice, visibleError } from '@/core/i18n/readable-errors';
import { useLanguage } from '@/core/i18n/use-language';
import { Messenger, type MessengerContext, type MessengerHub } from '@/screens/shell/messenger-context';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { stopMutedSounds } from '@/ui/sounds/alerts';
import { watchSounds } from '@/ui/sounds/ringing';
import { attachMessengerRuntime } from './attach-messenger';

const showCall = () => {};

/** Gives all screens the messenger of the open profile, and runs what works beside them. */
export function MessengerRuntime({ children, attach = attachMessengerRuntime }: MessengerRuntimeProps) {
  useLanguage();
  const [isEnabled, setEnabled] = useState(false);
  const [hub, setHub] = useState<MessengerHub | null>(null);
  const [revision, setRevision] = useState(0);
  const [navigate, open] = useState<string | null>(null);
  const [error, setError] = useState('');

  useEffect(() => {
    if (!isEnabled) return;
    const detach = attach(state => {
      setHub(state.hub);
      if (state.error) setError(state.error);
      setRevision(number => number + 1);
    });
    return () => {
      detach();
      setHub(null);
    };
  }, [isEnabled, attach]);
  useEffect(() => watchSounds(() => setRevision(number => number + 1)), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change may have muted somebody
  useEffect(stopMutedSounds, [revision]);

  const messenger = useMemo<MessengerContext>(
    () => ({
      hub,
      revision,
      chatCovered: false,
      togetherCallPeer: null,
      setEnabled,
      navigate,
      open,
      showCall,
    }),
    [hub, revision, navigate],
  );
  const notice = visibleError(error);
  return (
    <Messenger.Provider value={messenger}>
      <View style={styles.fill}>
        <AccountBackup enabled={isEnabled} />
        {children}
        {notice !== '' && !isConnectionNotice(notice, t) && (
          <View style={styles.notices}>
            <TransientNotice accessibilityRole="alert" style={g.error}>
              {t(notice)}
            </TransientNotice>
          </View>
        )}
      </View>
    </Messenger.Provider>
  );
}

type MessengerRuntimeProps = { children: ReactNode; attach?: typeof attachMessengerRuntime };

const styles = StyleSheet.create({
  fill: { flex: 1 },
  notices: { position: 'absolute', top: 0, left: 0, right: 0, zIndex: 1000, pointerEvents: 'box-none' },
});
