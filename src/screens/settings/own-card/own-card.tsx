/*
 * Shows the user's own entry in the settings, the contact card behind it, and the menu in which
 * the own photo is changed. OwnEntry holds all the state: which layer is open, whether a photo is
 * being worked on, and the last error. The menu only reports back through callbacks. A picked
 * photo goes from PhotoPicker to save, and the card takes the menu's place once saving has
 * succeeded.
 */
import { useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useStatuses } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { saveOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { useOwnPhoto, useOwnSettings } from '@/model/contacts/use-account';
import { ContactDetails } from '@/screens/contact/card/contact-details';
import { PhotoPicker } from '@/screens/people/pictures/photo-picker';
import { useHub } from '@/screens/shell/messenger-context';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** Leads to the own card as contacts see it, where the own photo is set. */
export function OwnCard() {
  // Undefined as long as there is no hub; the entry is then faded and neither of its two buttons
  // reacts.
  const owner = useHub(hub => hub?.publicKey);
  // What is open for one profile closes with it.
  return <OwnEntry key={owner} owner={owner} />;
}

/**
 * Remounted whenever the owner changes, so its states start anew and needn't be reset by hand.
 */
function OwnEntry({ owner }: { owner: string | undefined }) {
  // The settings may not have a value yet; the avatar and the card then get an empty name.
  const name = useOwnSettings().value?.displayName ?? '';
  const photo = useOwnPhoto();
  // Undefined means closed. 'menu' is the card with the photo menu on it, so the way runs from
  // closed to 'card' to 'menu', and leaving the menu leads back to 'card'.
  const [shown, setShown] = useState<'card' | 'menu'>();
  const [isPicking, setPicking] = useState(false);
  // Kept as it comes from the picker or from saving; the menu passes it through t when drawing.
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  const { openOwn } = useStatuses();
  // Picking and saving are tracked apart, and either one locks the menu.
  const isHeld = isBusy || isPicking;
  const title = t('Как меня видят пользователи');

  // Serves both the cancel button and the card's own way of closing the menu. That second way
  // knows nothing of the disabled button, so the check has to stand in here.
  const closeMenu = () => {
    if (isHeld) return;
    setShown('card');
    // Otherwise the old error would greet the user when the menu opens again.
    setError('');
  };
  // Both pickers and the remove button end here, the latter with an empty text.
  const save = (next: string) =>
    void run(async () => {
      // The owner is certain to be there, since the menu that leads here is drawn only with one.
      // Saving is awaited first: if it fails, the next line is skipped, and the menu stays open
      // with the error in it.
      await saveOwnProfilePhoto(next, owner!);
      setShown('card');
    }, setError);
  // The avatar and the text are two buttons side by side, the first for the stories and the second
  // for the card; nested, they would compete for the same press.
  return (
    <>
      <View style={[g.card, g.row, !owner && styles.faded]}>
        <Pressable accessibilityRole="button" accessibilityLabel={t('Мои истории')} disabled={!owner} onPress={openOwn}>
          <Avatar name={name} photo={photo} size={uiSize(44)} outlineColor={colors.blue} />
        </Pressable>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={title}
          disabled={!owner}
          onPress={() => setShown('card')}
          style={({ pressed }) => [g.flex, g.row, pressed && styles.faded]}
        >
          <View style={g.flex}>
            <SectionText style={g.label}>{title}</SectionText>
            <SectionText style={g.small}>{t('Моя карточка контакта и истории')}</SectionText>
          </View>
          <Icon name="chevron" size={20} color={colors.muted} />
        </Pressable>
      </View>
      {shown && owner && (
        <ContactDetails
          contact={{ publicKey: owner, name, photo, mode: 'vps-relay' }}
          presence={t('В сети')}
          ownPhotoMenu={
            shown === 'menu' && (
              <PhotoMenu
                owner={owner}
                hasPhoto={photo !== ''}
                isHeld={isHeld}
                error={error}
                onPhoto={save}
                onPicking={setPicking}
                onError={setError}
                onClose={closeMenu}
              />
            )
          }
          onCloseOwnPhotoMenu={closeMenu}
          onEdit={() => setShown('menu')}
          onClose={() => setShown(undefined)}
        />
      )}
    </>
  );
}

type PhotoMenuProps = {
  /**
   * Becomes part of the takenFor text of the camera picker, which thereby differs from profile to
   * profile.
   */
  owner: string;
  /**
   * False for an empty photo text; the remove button is then left out.
   */
  hasPhoto: boolean;
  /** A photo is being prepared or saved. */
  isHeld: boolean;
  /** Translated. */
  error: string;
  /** The empty text takes the photo away. */
  onPhoto: (photo: string) => void;
  /**
   * Told by either picker through onBusy; it comes back as isHeld and disables the whole menu.
   */
  onPicking: (isPicking: boolean) => void;
  /**
   * The text appears above the cancel button and leaves the menu open for another try.
   */
  onError: (text: string) => void;
  /**
   * Ignored by the caller as long as isHeld is true.
   */
  onClose: () => void;
};

/** Where the own photo comes from. */
function PhotoMenu({ owner, hasPhoto, isHeld, error, onPhoto, onPicking, onError, onClose }: PhotoMenuProps) {
  // Focus moves into the menu on layout, as by then the view is mounted and the ref is filled.
  const menu = useRef<View>(null);
  // Shared by both pickers, so that they are locked together and report to the same places. They
  // differ in their label and in takenFor, which only the camera one gets.
  const picker = { disabled: isHeld, onBusy: onPicking, onPhoto, onError };
  return (
    <View ref={menu} onLayout={() => focusInto(menu.current)} style={looks.menu}>
      <PhotoPicker {...picker} label={t('Галерея')}>
        <MenuRow icon="photo">{t('Галерея')}</MenuRow>
      </PhotoPicker>
      <PhotoPicker {...picker} takenFor={`${owner}:own-photo`} label={t('Сделать фото')}>
        <MenuRow icon="video">{t('Сделать фото')}</MenuRow>
      </PhotoPicker>
      {hasPhoto && (
        <TextButton color={colors.red} disabled={isHeld} onPress={() => onPhoto('')}>
          {t('Убрать фото')}
        </TextButton>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={looks.error}>
          {t(error)}
        </TransientNotice>
      )}
      <TextButton color={colors.ink} disabled={isHeld} onPress={onClose}>
        {t('Отмена')}
      </TextButton>
    </View>
  );
}

/**
 * Has no press handling of its own: it is the visible content of a PhotoPicker.
 */
function MenuRow({ icon, children }: { icon: IconName; children: string }) {
  return (
    <View style={styles.row}>
      <Icon name={icon} size={23} color={colors.blue} />
      <SectionText style={looks.label}>{children}</SectionText>
    </View>
  );
}

/**
 * The text is both what is seen and what a screen reader says, as no separate label is set.
 */
type TextButtonProps = { color: string; disabled: boolean; onPress: () => void; children: string };

/**
 * For the actions that need no picker. The given colour stands after looks.label in the list and
 * so replaces the ink colour set there.
 */
function TextButton({ color, disabled, onPress, children }: TextButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.row, (pressed || disabled) && styles.faded]}
    >
      <SectionText style={[looks.label, { color }]}>{children}</SectionText>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  menu: {
    width: '88%',
    maxWidth: uiSize(290),
    paddingVertical: uiSize(8),
    borderRadius: uiSize(22),
    backgroundColor: colors.surface,
  },
  label: { fontSize: uiSize(16), color: colors.ink },
  error: { paddingHorizontal: uiSize(20), fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.red },
}));

/**
 * MenuRow and TextButton share this row, which gives all the lines of the menu the same height and
 * the same left edge.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(14),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(20),
  },
  faded: { opacity: 0.5 },
});
