/*
 * Offers the camera or the gallery for a photo or video, and a plain choose or cancel for a file.
 * A picked source goes to `onPick` together with the kind, and the menu closes at once. Filming a
 * video takes another path: the menu gives way to the recorder, which hands its result to
 * `onReel`.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { groupProps } from '@/ui/kit/controls/group-props';
import { menuKeys } from '@/ui/kit/keyboard/focus';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import type { Mailbox } from '../drafts/use-mailbox';
import type { EnvelopePalette } from '../looks/envelope-look';
import { MailboxMenuItem, menuBox } from './menu-item';
import { MailboxReel } from './reel';

export type SourceKind = 'image' | 'video' | 'file';

/**
 * Translation keys; the menu is named after the kind it asks about.
 */
const names = { image: 'Фото', video: 'Видео', file: 'Файл' } as const;

type MailboxMediaSourceProps = {
  kind: SourceKind;
  palette: EnvelopePalette;
  onPick: Mailbox['pick'];
  onReel: Mailbox['attachReel'];
  /**
   * The parent has to unmount this component here, as nothing in it hides the menu.
   */
  onClose: () => void;
  /** Somebody else has the camera. */
  captureDisabled?: boolean;
};

/** Asks where what goes with a letter comes from. A film that is made now is a round one. */
export function MailboxMediaSource(props: MailboxMediaSourceProps) {
  // `captureDisabled` turns off the capture row only; the gallery stays available, and files never
  // use the camera.
  const { kind, palette, onPick, onReel, onClose, captureDisabled = false } = props;
  // Never set back to false: from the recorder, the way out is `onClose`, not a return to the
  // menu.
  const [isFilming, setFilming] = useState(false);
  if (isFilming) return <MailboxReel onReel={onReel} onClose={onClose} />;
  const pick = (source: 'camera' | 'gallery') => {
    // Not awaited, so the menu is gone before picking ends. Progress and failures have to be shown
    // by whoever supplies `onPick`.
    void onPick(kind, source);
    onClose();
  };
  return (
    <SequencedModal transparent animationType="none" onRequestClose={onClose}>
      <MenuBackdrop color="#100c1745" onDismiss={onClose} />
      <View style={styles.room}>
        <View {...groupProps('menu', t(names[kind]))} style={[menuBox(palette), styles.card]} {...menuKeys}>
          {kind === 'file' ? (
            <>
              <MailboxMenuItem palette={palette} label={t('Выбрать файл')} onPress={() => pick('gallery')} />
              <MailboxMenuItem palette={palette} label={t('Отмена')} onPress={onClose} />
            </>
          ) : (
            <>
              <MailboxMenuItem
                palette={palette}
                disabled={captureDisabled}
                label={t('Снять')}
                onPress={() => (kind === 'video' ? setFilming(true) : pick('camera'))}
              />
              <View style={[styles.line, { backgroundColor: palette.line }]} />
              <MailboxMenuItem palette={palette} label={t('Из галереи')} onPress={() => pick('gallery')} />
            </>
          )}
        </View>
      </View>
    </SequencedModal>
  );
}

/**
 * The room spans the window above the backdrop, and `box-none` keeps it from catching the presses
 * that close the menu.
 */
const styles = StyleSheet.create({
  room: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: 16, pointerEvents: 'box-none' },
  card: { minWidth: 156, maxWidth: '100%', borderRadius: 14 },
  line: { height: StyleSheet.hairlineWidth },
});
