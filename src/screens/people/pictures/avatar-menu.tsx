/*
 * Shows the choices for a person's picture and, once viewing is chosen, swaps the menu for a large
 * view of the photo. Both take the same props, so the caller's `busy`, `picking` and callbacks
 * reach either of them. A photo that is picked or removed in the large view goes out through
 * `onPhoto`; nothing is stored here. Leaving with the back button returns to the menu, while
 * closing ends the whole thing through `onClose`.
 */
import { type ReactNode, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useStatuses } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import type { ContactAvatarMenuProps } from '@/ui/kit/people/contact-pictures';
import { WholePhoto } from '@/ui/kit/people/whole-photo';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { PhotoPicker } from './photo-picker';

/** What can be done with a person's picture. Whoever shows the menu applies a new photo. */
export function ContactAvatarMenu(props: ContactAvatarMenuProps) {
  // No `peer` means the user's own picture: the first row then offers to view or change it, and
  // the row for stories is left out.
  const { name, peer, busy, picking, onClose, onStories } = props;
  const [isViewing, setViewing] = useState(false);
  const hasStories = useStatuses().ready;
  // While a photo is being picked or worked on, the rows are dimmed and can't be pressed, closing
  // included.
  const disabled = busy || picking;
  if (isViewing) return <PhotoView {...props} onBack={() => setViewing(false)} />;
  return (
    <View style={styles.menu}>
      <Row icon="photo" disabled={disabled} onPress={() => setViewing(true)}>
        {peer === undefined ? t('Посмотреть или сменить фото') : t('Аватарка у {0}', [name])}
      </Row>
      {peer !== undefined && hasStories && (
        <Row icon="reel" disabled={disabled} onPress={onStories}>
          {t('Истории')}
        </Row>
      )}
      <Row icon="close" disabled={disabled} onPress={onClose}>
        {t('Отмена')}
      </Row>
    </View>
  );
}

/** The photo large: the one that the user chose, or the one that the person publishes. */
function PhotoView(props: ContactAvatarMenuProps & { onBack: () => void }) {
  // For the own picture `peer` becomes the empty text, which hides the two tabs; the view then
  // stays on `photo`.
  const { peer = '', name, photo, allowPhotoChange, busy, picking, onBusy, onPhoto, onError, onClose, onBack } = props;
  const known = useContact(peer);
  // A profile photo handed in by the caller goes before the one from the contact. It is also
  // compared with `photo`: the row that removes a photo appears just when changes are allowed and
  // `photo` is neither empty nor the same as the published one. Pressing it sends the empty text
  // to `onPhoto`.
  const published = props.profilePhoto ?? known?.profilePhoto;
  const [tab, setTab] = useState<'local' | 'profile'>('local');
  const disabled = busy || picking;
  // Either may be missing; `WholePhoto` gets the name as well.
  const shown = tab === 'profile' ? published : photo;
  return (
    <View style={styles.view}>
      <View style={styles.header}>
        <IconButton
          icon="back"
          size={24}
          color={colors.ink}
          label={t('Назад')}
          disabled={disabled}
          onPress={onBack}
          style={styles.back}
        />
        <SectionText accessibilityRole="header" numberOfLines={2} style={looks.name}>
          {name}
        </SectionText>
      </View>
      <View style={looks.square}>
        <WholePhoto name={name} photo={shown} color={colors.muted} />
      </View>
      {peer !== '' && (
        <View accessibilityRole="tablist" style={styles.tabs}>
          <Tab isChosen={tab === 'local'} onPress={() => setTab('local')}>
            {t('Ваше фото контакта')}
          </Tab>
          <Tab isChosen={tab === 'profile'} onPress={() => setTab('profile')}>
            {t('Фото из профиля контакта')}
          </Tab>
        </View>
      )}
      {allowPhotoChange && (
        <View style={styles.change}>
          <PhotoPicker link disabled={busy} onBusy={onBusy} onPhoto={onPhoto} onError={onError} />
        </View>
      )}
      {allowPhotoChange && !!photo && photo !== published && (
        <Row icon="trash" color={colors.red} disabled={disabled} onPress={() => onPhoto('')}>
          {t('Убрать фото')}
        </Row>
      )}
      <Row icon="close" disabled={disabled} onPress={onClose}>
        {t('Закрыть просмотр')}
      </Row>
    </View>
  );
}

type RowProps = { icon: IconName; color?: string; disabled: boolean; onPress: () => void; children: ReactNode };

/**
 * The default colour is read at each call, so a row drawn again takes the ink of the theme in
 * force. The given colour goes to both icon and text, as with the red row for removing.
 */
function Row({ icon, color = colors.ink, disabled, onPress, children }: RowProps) {
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.row, (pressed || disabled) && styles.faded]}
    >
      <Icon name={icon} size={22} color={color} />
      <SectionText numberOfLines={2} style={[styles.label, { color }]}>
        {children}
      </SectionText>
    </Pressable>
  );
}

/**
 * Takes no `disabled`: switching between the two photos changes nothing but the view, so it stays
 * possible while a photo is being prepared.
 */
function Tab({ isChosen, onPress, children }: { isChosen: boolean; onPress: () => void; children: ReactNode }) {
  return (
    <Pressable
      accessibilityRole="tab"
      aria-selected={isChosen}
      onPress={onPress}
      style={[looks.tab, isChosen && looks.chosen]}
    >
      <SectionText style={looks.tabText}>{children}</SectionText>
    </Pressable>
  );
}

/**
 * Whatever needs a colour of the theme stands here, built by a function; `styles` below is made
 * once on loading and must therefore hold no theme colours.
 */
const looks = themedStyles(() => ({
  name: { flex: 1, fontSize: uiSize(18), lineHeight: uiSize(24), fontWeight: '600', color: colors.ink },
  square: {
    width: '100%',
    aspectRatio: 1,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.background,
  },
  tab: {
    flex: 1,
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    padding: uiSize(8),
    borderBottomWidth: uiSize(2),
    borderBottomColor: colors.line,
  },
  chosen: { borderBottomColor: colors.blue },
  tabText: { fontSize: uiSize(13), lineHeight: uiSize(18), textAlign: 'center', color: colors.ink },
}));

/**
 * `back` is larger than its icon of 24, which gives the finger more room. `label` takes the free
 * width, so that long text wraps beside the icon instead of pushing past the edge.
 */
const styles = StyleSheet.create({
  menu: { paddingVertical: uiSize(8) },
  view: { paddingBottom: uiSize(8) },
  header: { flexDirection: 'row', alignItems: 'center', paddingRight: uiSize(16) },
  back: { width: uiSize(52), height: uiSize(52) },
  tabs: { flexDirection: 'row' },
  change: { paddingTop: uiSize(8), paddingHorizontal: uiSize(20) },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(14),
    minHeight: uiSize(52),
    paddingHorizontal: uiSize(20),
    paddingVertical: uiSize(8),
  },
  faded: { opacity: 0.5 },
  label: { flex: 1, fontSize: uiSize(16), lineHeight: uiSize(22) },
});
