/*
 * Turns the state from useRouter into what is on the screen. While the settings are being read,
 * can not be read or do not exist, a page of its own fills the app; only with settings at hand do
 * the other screens come. Then a connection takes the whole window, and otherwise the home screen
 * and the chat share it by width: side by side from 900 on, one at a time below. Handlers go down
 * from the router to the screens, and what they change comes back as new router state. The screens
 * are a parameter, so others can be drawn by the same rules.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useWindowSize } from '@/platform/window-frame';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import type { Screens } from '@/screens/shell/screen-properties';
import { HomeLogo } from '@/ui/kit/brand/home-logo';
import { BrandText } from '@/ui/kit/brand/wordmark';
import { Button } from '@/ui/kit/controls/button';
import { Icon } from '@/ui/kit/icons/icon';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { Waiting } from '@/ui/kit/pages/waiting';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { type RouterState, useRouter } from './router-state';
import { screens as builtScreens } from './screens';

/** From this width on the home screen and the open chat stand side by side. */
const WIDE = 900;
/**
 * Kept as numbers because they are needed twice: as the style of the pane and to work out the
 * width left for its content. A border lies inside the width in React Native, so without scaling
 * 370 − 1 leaves 369.
 */
const HOME_PANE = { width: uiSize(370), borderRightWidth: uiSize(1) };

/** Fills the app with the screen that is due. */
export function Content({ screens = builtScreens }: { screens?: Screens }) {
  const { width } = useWindowSize();
  const isWide = width >= WIDE;
  const router = useRouter();
  const { settings, chat, home } = router;

  // Also lasts while the settings are known but the contacts are not, and during another try after
  // a failure.
  if (settings === 'loading') {
    return (
      <Waiting>
        <Page screen="loading">
          <ActivityIndicator color="#7650b4" />
          <SectionText style={g.body}>{t('Открываем «RUVI»…')}</SectionText>
        </Page>
      </Waiting>
    );
  }
  if (settings === 'unreadable') {
    return (
      <Page screen="error">
        <SectionText accessibilityRole="header" style={g.title}>
          {t('Не удалось открыть профиль')}
        </SectionText>
        <SectionText style={g.body}>{t('Переписка и настройки не удалены. Попробуйте ещё раз.')}</SectionText>
        <Button onPress={router.restore}>{t('Попробовать снова')}</Button>
      </Page>
    );
  }
  // AccountPanel gets no callback: this page goes away when the router reports settings. Below
  // this point settings is an object, as the screens require.
  if (settings === 'missing') {
    return (
      <Page screen="account-entry">
        <HomeLogo />
        <AccountPanel />
      </Page>
    );
  }

  const { HomeScreen, ConnectScreen } = screens;
  // Stands before the panes, so even a wide window shows no home screen beside it. Without a
  // ConnectScreen the code goes on, drawChat finds no chat, and the home screen is shown.
  if (chat?.kind === 'connection' && ConnectScreen) {
    const { initialAccess, invitation } = chat;
    return (
      <ConnectScreen
        settings={settings}
        initialAccess={initialAccess}
        invitation={invitation}
        onBack={router.closeChat}
        onReady={router.connected}
      />
    );
  }
  // Undefined here means that no chat is open. In a narrow window that brings the home screen
  // back, in a wide one it fills the second pane with emptyPane.
  const chatScreen = drawChat(router, screens);
  const emptyPane = home.tab === 'groups' ? <View style={looks.emptyPane} /> : <Invitation />;
  // Both have their place in either layout: a phone that is turned must not begin a screen anew.
  return (
    <View style={styles.panes}>
      {(isWide || !chatScreen) && (
        <View style={isWide ? looks.homePane : styles.pane}>
          <HomeScreen
            {...home}
            settings={settings}
            externalError={t(home.externalError)}
            firstWidth={isWide ? HOME_PANE.width - HOME_PANE.borderRightWidth : width}
          />
        </View>
      )}
      {(isWide || chatScreen) && <View style={styles.pane}>{chatScreen ?? emptyPane}</View>}
    </View>
  );
}

/**
 * The key joins the chat with the visit. A new visit to the same chat, say from “K 1” to “K 2”,
 * mounts the screen anew and drops its state, while a contact whose name changes keeps both key
 * and state. A kind of chat that has no screen gives undefined, as if none were open.
 */
function drawChat({ chat, closeChat, home }: RouterState, { NetworkChat, GroupChat }: Screens): ReactNode | undefined {
  if (chat?.kind === 'group' && GroupChat) {
    return <GroupChat key={`${chat.id} ${chat.visit}`} groupId={chat.id} onBack={closeChat} />;
  }
  if (chat?.kind !== 'personal' || !NetworkChat) return undefined;
  const { onUpdate, onFavorite, onSound, onDelete } = home;
  return (
    <NetworkChat
      key={`${chat.contact.publicKey} ${chat.visit}`}
      contact={chat.contact}
      onBack={closeChat}
      onUpdate={onUpdate}
      onFavorite={onFavorite}
      onSound={onSound}
      onDelete={onDelete}
    />
  );
}

/** Stands beside the home screen while no chat is open. */
function Invitation() {
  // The two lines serve as their own keys, so their translations must differ from each other.
  return (
    <View style={[looks.emptyPane, styles.invitation]}>
      <View style={looks.circle}>
        <Icon name="heart" size={60} color="#72b5ed" />
      </View>
      <BrandText size={52} />
      <SectionText accessibilityRole="header" style={[g.title, styles.centred]}>
        {t('Больше важных разговоров')}
      </SectionText>
      <View>
        {[t('Выберите близкого слева.'), t('Напишите или позвоните — вы рядом.')].map(line => (
          <SectionText key={line} style={[g.body, styles.centred]}>
            {line}
          </SectionText>
        ))}
      </View>
    </View>
  );
}

/**
 * Styles that use theme colours belong here, where the colours are read inside the function. The
 * radius of the circle is half its side, 60 of 120.
 */
const looks = themedStyles(() => ({
  homePane: { ...HOME_PANE, borderRightColor: colors.line },
  emptyPane: { flex: 1, backgroundColor: colors.background },
  circle: {
    width: uiSize(120),
    height: uiSize(120),
    borderRadius: uiSize(60),
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.blueLight,
  },
}));

/**
 * A pane takes the room that is left: the whole width when it is alone, and beside the home pane
 * what its fixed width leaves over, 630 of 1000 without scaling.
 */
const styles = StyleSheet.create({
  panes: { flex: 1, flexDirection: 'row' },
  pane: { flex: 1 },
  invitation: { alignItems: 'center', justifyContent: 'center', gap: uiSize(18), padding: uiSize(24) },
  centred: { textAlign: 'center' },
});
