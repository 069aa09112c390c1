import { type ReactNode, useRef, useState } from 'react';
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { AnchoredMenu } from '@/ui/kit/windows/anchored-menu';
import { NativeSheet, type NativeSheetProps } from '@/ui/kit/windows/native-sheet';
import { TogetherToolsPortal } from '@/ui/kit/windows/tool-host';
import { TogetherToolSheet } from '@/ui/kit/windows/tool-sheet';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

/** A button, and what it opens. */
function Opener({ name, children }: { name: string; children: (isOpen: boolean, close: () => void) => ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button onPress={() => setIsOpen(true)} secondary compact>
        {name}
      </Button>
      {children(isOpen, () => setIsOpen(false))}
    </>
  );
}

function Sheet({ name, ...look }: { name: string } & Partial<NativeSheetProps>) {
  return (
    <Opener name={name}>
      {(isOpen, close) => (
        <NativeSheet
          title={t('Открыть настройки приложения')}
          {...look}
          presented={isOpen}
          onClose={close}
          onBack={look.onBack && close}
          swipeBack
        >
          <SectionText style={g.body}>
            {t('В настройках приложения включите «Микрофон» и «Камера», затем вернитесь в приложение.')}
          </SectionText>
          <SectionTextInput style={g.input} placeholder={t('Фото: ')} />
          <Button onPress={close}>{t('Закрыть')}</Button>
        </NativeSheet>
      )}
    </Opener>
  );
}

function SheetWithOverlay() {
  const [hasOverlay, setHasOverlay] = useState(false);
  const overlay = (
    <View style={{ flex: 1, justifyContent: 'center', padding: uiSize(40) }}>
      <View style={g.card}>
        <Button onPress={() => setHasOverlay(false)}>{t('Отмена')}</Button>
      </View>
    </View>
  );
  return (
    <Opener name="Sheet with an overlay">
      {(isOpen, close) => (
        <NativeSheet
          title={t('Закрыть просмотр')}
          presented={isOpen}
          onClose={close}
          social
          overlay={hasOverlay && overlay}
          onOverlayClose={() => setHasOverlay(false)}
        >
          <Button onPress={() => setHasOverlay(true)}>{t('Открыть настройки приложения')}</Button>
        </NativeSheet>
      )}
    </Opener>
  );
}

/** Each opens the next one above itself. */
function Tool({ name, level = 1 }: { name: string; level?: number }) {
  const title = `${name} ${level}`;
  return (
    <Opener name={title}>
      {(isOpen, close) =>
        isOpen && (
          <TogetherToolSheet title={title} onClose={close}>
            <SectionTextInput style={g.input} placeholder={title} />
            {level < 3 && <Tool name={name} level={level + 1} />}
          </TogetherToolSheet>
        )
      }
    </Opener>
  );
}

function Menu({ name }: { name: string }) {
  const anchor = useRef<View>(null);
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  return (
    <View ref={anchor} style={{ alignSelf: 'flex-end' }}>
      <Button onPress={() => setIsOpen(true)} secondary compact>
        {name}
      </Button>
      <AnchoredMenu
        anchor={anchor}
        open={isOpen}
        onDismiss={close}
        label={name}
        style={{ borderRadius: uiSize(14), backgroundColor: colors.surface, boxShadow: '0 4px 20px #0004' }}
      >
        {[t('Открыть настройки приложения'), t('Закрыть просмотр'), t('Отмена')].map(text => (
          <Pressable key={text} role="menuitem" onPress={close} style={{ padding: uiSize(14) }}>
            <SectionText style={g.label}>{text}</SectionText>
          </Pressable>
        ))}
      </AnchoredMenu>
    </View>
  );
}

export const entry: GalleryEntry = {
  title: 'Sheets and menus',
  draw: () => (
    <InsetsProvider>
      <View style={{ gap: uiSize(10) }}>
        <Menu name="Menu" />
        <Sheet name="Sheet" />
        <Sheet name="Social sheet" social />
        <Sheet name="Full sheet" full onBack={() => {}} />
        <SheetWithOverlay />
        <Tool name="Tool" />
        <TogetherToolsPortal>
          <Tool name="Layer" />
        </TogetherToolsPortal>
      </View>
    </InsetsProvider>
  ),
};
