/*
 * Shows one person in a modal window and picks what fills it: the whole photo first, else the menu
 * for the own photo, else the card. A file is different, as it is laid over the card and leaves it
 * mounted. Which photo or file is open is local state, while the caller owns the photo menu and
 * has to take it away itself. Requests to close undo one of these layers at a time and reach
 * onClose when none is left.
 */
import { type ReactNode, useRef, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { useInsets } from '@/platform/window-frame';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { WholePhoto } from '@/ui/kit/people/whole-photo';
import { SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { covered } from '@/ui/kit/windows/covered';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ChatFileEntry } from '../files/chat-files';
import { ContactFilePreview } from '../files/file-preview';
import { useChatFiles } from '../files/use-file-archive';
import { ContactCard, type ContactCardProps } from './contact-card';
import { FramedButton } from './framed-button';

type ContactDetailsProps = ContactCardProps & {
  /** Stands in the place of the own card while the own photo is changed. */
  ownPhotoMenu?: ReactNode;
  /**
   * Called in place of onClose while the menu is shown. If it is left out, leaving does nothing as
   * long as the menu is there.
   */
  onCloseOwnPhotoMenu?: () => void;
};

/**
 * For cards without files. It lives outside the component so that every render passes the same
 * object and not a new one that looks like a change.
 */
const noFiles = { messages: [], removedFileKeys: new Set<string>() };

/** The window with the card of one person, and with the photo or file that is opened from there. */
export function ContactDetails(props: ContactDetailsProps) {
  const { contact, ownPhotoMenu, onCloseOwnPhotoMenu, onClose } = props;
  const insets = useInsets();
  const [isPhotoOpen, setPhotoOpen] = useState(false);
  // Hooks must run on every render, so a card without files passes the empty set instead of
  // skipping the call.
  const files = useChatFiles(props.files ?? noFiles);
  // Keeps the key and not the entry, so the file is looked up in the current list on each render.
  // If 'k1' is open and its entry disappears, find gives undefined and the card is uncovered
  // without any further step.
  const [openKey, setOpenKey] = useState<string>();
  // One that was deleted meanwhile isn't shown any longer.
  const file = openKey === undefined ? undefined : files.find(({ key }) => key === openKey);
  const closeFile = () => setOpenKey(undefined);
  const sheet = useRef<View>(null);
  // Depends on the contact as well as on the flag: if the photo is removed while it is open, the
  // card comes back. leave tests this value and not the flag, so it never spends a request on
  // closing a photo that isn't visible.
  const photo = isPhotoOpen ? contact.photo : undefined;
  // The order has to match the one in which the window picks its content below, or a request would
  // close something other than what is seen. Files are left to onRequestClose, which checks for
  // one before it calls this.
  const leave = () => {
    if (photo) setPhotoOpen(false);
    else if (ownPhotoMenu) onCloseOwnPhotoMenu?.();
    else onClose();
  };
  // The element is built on each render but mounted only when neither photo nor menu takes its
  // place. Those two unmount the card and its local state is lost, whereas a file only covers it.
  const card = (
    <View ref={sheet} style={looks.sheet}>
      {/* It stays as it was left under a file. */}
      <View style={styles.body} {...(file && covered)}>
        <ContactCard
          {...props}
          entries={files}
          onPhoto={() => setPhotoOpen(true)}
          onOpen={({ key }) => setOpenKey(key)}
        />
      </View>
      {file && <OpenFile file={file} contact={contact} onClose={closeFile} />}
    </View>
  );
  // The focus moves in onShow because the ref is filled only once the content is mounted.
  return (
    <SequencedModal
      transparent
      animationType="fade"
      onRequestClose={() => (file ? closeFile() : leave())}
      onShow={() => focusInto(sheet.current)}
    >
      <SectionTypography enabled scale={1.12}>
        <View aria-modal style={[styles.window, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
          <MenuBackdrop onDismiss={leave} color={photo ? '#071d31' : '#102b4480'} />
          {photo ? (
            <OpenPhoto name={contact.name} photo={photo} onClose={() => setPhotoOpen(false)} />
          ) : (
            ownPhotoMenu || card
          )}
        </View>
      </SectionTypography>
    </SequencedModal>
  );
}

/** A file over the card. */
function OpenFile({ file, contact, onClose }: { file: ChatFileEntry; contact: Contact; onClose: () => void }) {
  // The same onClose serves the back button and the preview, so the preview can end itself too.
  // The layer is positioned absolutely and adds no height to the sheet; a long file scrolls inside
  // it.
  return (
    <View style={looks.file}>
      <View style={styles.bar}>
        <FramedButton label={t('Назад к профилю')} icon="back" onPress={onClose} />
      </View>
      <ScrollView style={styles.scroll}>
        <ContactFilePreview
          file={file}
          peer={contact.publicKey}
          author={file.message.from === 'me' ? t('Вы') : contact.name}
          onClose={onClose}
        />
      </ScrollView>
    </View>
  );
}

function OpenPhoto({ name, photo, onClose }: { name: string; photo: string; onClose: () => void }) {
  // The photo takes no touches, so a tap on it falls through to the backdrop, whose handler closes
  // the photo. The button lies outside that untouchable view and after it, so it stays on top and
  // can be pressed.
  return (
    <>
      <View style={[StyleSheet.absoluteFill, styles.untouchable]}>
        <WholePhoto name={name} photo={photo} color="#ffffff" />
      </View>
      <View style={styles.corner}>
        <FramedButton label={t('Закрыть просмотр')} icon="close" onPress={onClose} />
      </View>
    </>
  );
}

const looks = themedStyles(() => ({
  sheet: {
    width: '100%',
    maxWidth: uiSize(570),
    maxHeight: '100%',
    borderRadius: uiSize(27),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    overflow: 'hidden',
    backgroundColor: colors.background,
  },
  file: { ...StyleSheet.absoluteFill, backgroundColor: colors.background },
}));

/**
 * body may shrink because the sheet is limited to the window's height and clips what overflows;
 * without it the end of a long card would be cut off.
 */
const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  body: { flexShrink: 1 },
  scroll: { flexGrow: 0, flexShrink: 1 },
  bar: { flexDirection: 'row', justifyContent: 'space-between', padding: uiSize(10) },
  untouchable: { pointerEvents: 'none' },
  corner: { position: 'absolute', top: uiSize(12), right: uiSize(12) },
});
