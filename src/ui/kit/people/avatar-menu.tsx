/*
 * Shows the contact menu in a card window and carries out the photo change chosen there. The menu
 * itself comes from `contactPictures()`; it reports a chosen photo, a failure or the start and end
 * of picking through callbacks. A photo goes through `apply`, which runs `applyPhoto` as a task
 * and closes the window on success. While the task or the picking lasts, closing and going to the
 * stories do nothing.
 */
import { useState } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { colors, themedStyles } from '../../theme/themed-styles';
import { useTask } from '../hooks/use-task';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { CardWindow } from '../windows/card-window';
import { type ContactAvatarMenuProps, contactPictures } from './contact-pictures';

type AvatarMenuProps = Pick<
  ContactAvatarMenuProps,
  'name' | 'photo' | 'peer' | 'profilePhoto' | 'allowPhotoChange' | 'onStories' | 'onClose'
> & {
  visible: boolean;
  onDismiss: () => void;
  /** Stores a new photo, or removes it for an empty text; fails with a text for the user. */
  applyPhoto: (photo: string) => Promise<void>;
};

/** The window in which a person's photo is looked at and changed. It stays open until a change has worked. */
export function AvatarMenu({ visible, onDismiss, applyPhoto, onStories, onClose, ...person }: AvatarMenuProps) {
  const { isBusy: busy, run } = useTask();
  // Set by the menu through `onBusy`. It is kept apart from `busy`, which covers the storing that
  // follows.
  const [picking, setPicking] = useState(false);
  const [error, setError] = useState('');
  // May be missing when no pictures have been provided; the window then opens without a menu.
  const Menu = contactPictures()?.ContactAvatarMenu;
  // Wraps an action instead of running it. The check happens at the press, with the state of the
  // latest drawing.
  const whenFree = (action: () => void) => () => {
    if (!busy && !picking) action();
  };
  const close = whenFree(onClose);

  const apply = async (photo: string) => {
    // The menu is still drawn while the window fades out, and a photo that arrives then is
    // dropped.
    if (!visible) return;
    await run(async () => {
      await applyPhoto(photo);
      // Reached only if `applyPhoto` succeeded; a rejection skips it, and its text goes to
      // `setError`. It calls `onClose` itself, since `close` would do nothing if picking was still
      // marked.
      onClose();
    }, setError);
  };

  return (
    <CardWindow visible={visible} onClose={close} onDismiss={onDismiss} style={styles.card}>
      <ScrollView style={styles.content} keyboardShouldPersistTaps="handled">
        {Menu && (
          <Menu
            {...person}
            busy={busy}
            picking={picking}
            onBusy={setPicking}
            onPhoto={photo => void apply(photo)}
            onError={setError}
            onClose={close}
            onStories={whenFree(onStories)}
          />
        )}
        {error !== '' && (
          <SectionText accessibilityRole="alert" style={looks.error}>
            {t(error)}
          </SectionText>
        )}
      </ScrollView>
    </CardWindow>
  );
}

const looks = themedStyles(() => ({
  error: { padding: uiSize(16), fontSize: uiSize(15), lineHeight: uiSize(21), color: colors.red },
}));

const styles = StyleSheet.create({
  card: { maxWidth: uiSize(420), maxHeight: '92%', borderRadius: uiSize(24) },
  content: { flexGrow: 0 },
});
