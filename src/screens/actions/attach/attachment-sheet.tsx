/*
 * Draws the attachment sheet of a chat, one step at a time. ChatAttachments calls useAttachments
 * once and chooses the view from its state: the clean-copy editor while a photo is being covered,
 * the floating menu, or a native sheet with the gallery or the contacts. The menu and both
 * sections get the same attachments object and change the step through it, so what was picked
 * outlives a change of step.
 */
import { useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useScreenInsets } from '@/platform/window-frame';
import { CleanCopyEditor } from '@/screens/actions/clean-copy/editor';
import { Icon } from '@/ui/kit/icons/icon';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { RevealedPart } from '@/ui/kit/pages/page';
import { SectionText } from '@/ui/kit/text/section-text';
import { ShiningTitle } from '@/ui/kit/text/shining-title';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ContactsSection } from './contacts-section';
import { GallerySection } from './gallery-section';
import { AttachmentMenuSurface } from './menu-surface';
import { type AttachmentRow, type AttachmentsProps, useAttachments } from './use-attachments';

type Attachments = ReturnType<typeof useAttachments>;

/** What can be sent from a chat besides words. */
export function ChatAttachments(props: AttachmentsProps) {
  // The hook is called above the steps because each return below unmounts the view of the step
  // before, and state kept in a step would go with it.
  const attachments = useAttachments(props);
  const { section, isBusy, error, show, close, covering, canCover, covered } = attachments;
  // Looked at before the section, which cover leaves as it was: when covered clears covering, the
  // sheet goes on from the section that is set then. The uri as key gives another photo an editor
  // of its own.
  if (covering) return <CleanCopyEditor key={covering.uri} input={covering} enabled={canCover} onResult={covered} />;
  // Without onContact the menu has no contacts row, and that row is the way into the contacts
  // section.
  if (section === 'menu')
    return <AttachmentMenu attachments={attachments} hasContacts={!!props.onContact} more={props.more} />;
  // Only the gallery and the contacts get this far, so the title needs no third case. Going back
  // to the menu keeps the picked files.
  return (
    <NativeSheet
      title={t(section === 'gallery' ? 'Галерея' : 'Контакты')}
      busy={isBusy}
      isHeld={attachments.items.length > 0}
      resetKey={section}
      onBack={() => show('menu')}
      onClose={close}
    >
      {section === 'gallery' ? <GallerySection attachments={attachments} /> : <ContactsSection {...attachments} />}
      <Failure error={error} />
    </NativeSheet>
  );
}

/**
 * Rows from more are keyed by their title, so no two of them may share one.
 */
type AttachmentMenuProps = Pick<AttachmentsProps, 'more'> & { attachments: Attachments; hasContacts: boolean };

function AttachmentMenu({ attachments, hasContacts, more }: AttachmentMenuProps) {
  const { items, isBusy, error, close, leaveMenu, pick, show } = attachments;
  const insets = useScreenInsets();
  const bottom = insets.bottom + ABOVE_COMPOSER;
  const window = useWindowDimensions();
  // The card hangs from below, so bottom counts as used space. With a window 800 high, a top inset
  // of 40 and a bottom of 100, the card may be 660 high, and its rows scroll within that.
  const highest = window.height - insets.top - bottom;
  const card = useRef<View>(null);
  // An empty marker in the chat's own layout. The modal covers the window and can't tell where the
  // chat begins, so the marker's x is measured instead. collapsable={false} keeps Android from
  // flattening the view away, which would leave nothing to measure.
  const edge = useRef<View>(null);
  // A wide window shows the contacts on the left of the chat.
  const [chatLeft, setChatLeft] = useState(0);
  // EDGE is kept free on both sides. If uiSize left its numbers as they are, a window 300 wide
  // with the chat at 0 would give left 10 and at most 300 - 10 - 10 = 280, so the 299 asked for at
  // a font scale of 1.3 would be cut to 280.
  const left = chatLeft + EDGE;
  // No word breaks for those who have set a larger type.
  const width = Math.min(uiSize(230) * Math.max(1, window.fontScale), window.width - left - EDGE);
  return (
    <>
      <View
        ref={edge}
        collapsable={false}
        onLayout={() => edge.current?.measureInWindow(left => setChatLeft(left))}
        style={styles.edge}
      />
      <SequencedModal
        transparent
        animationType="fade"
        onRequestClose={leaveMenu}
        onShow={() => focusInto(card.current)}
      >
        <MenuBackdrop onDismiss={leaveMenu} />
        <View ref={card} aria-modal style={[looks.card, { left, bottom, width, maxHeight: highest }]}>
          <AttachmentMenuSurface />
          <View style={styles.header}>
            <SectionText accessibilityRole="header" style={[styles.title, { color: colors.muted }]}>
              {t('Прикрепить')}
            </SectionText>
            <CloseButton size={18} label={t('Закрыть')} onPress={close} style={styles.close} />
          </View>
          <ScrollView style={styles.rows} keyboardShouldPersistTaps="handled">
            <MenuRow title={t('Галерея')} icon="photo" disabled={isBusy} onPress={() => void pick()} />
            {hasContacts && (
              <MenuRow title={t('Контакты')} icon="people" disabled={isBusy} onPress={() => show('contacts')} />
            )}
            {more.map(({ title, icon, isShining, disabled, run }) => (
              <MenuRow
                key={title}
                title={title}
                icon={icon}
                isShining={isShining}
                disabled={isBusy || items.length > 0 || !!disabled}
                onPress={() => {
                  // The sheet is told to close before the row's own action begins. close does
                  // nothing during a task, but the row is disabled then, and also while files are
                  // held, so no picked file is dropped this way.
                  close();
                  run();
                }}
              />
            ))}
            <Failure error={error} />
          </ScrollView>
        </View>
      </SequencedModal>
    </>
  );
}

type MenuRowProps = Pick<AttachmentRow, 'title' | 'icon' | 'isShining'> & { disabled: boolean; onPress: () => void };

function MenuRow({ title, icon, isShining = false, disabled, onPress }: MenuRowProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={title}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.row, (pressed || disabled) && styles.faded]}
    >
      <Icon name={icon} size={23} color={colors.blue} />
      {isShining ? (
        <ShiningTitle>{title}</ShiningTitle>
      ) : (
        <SectionText style={[styles.label, { color: colors.ink }]}>{title}</SectionText>
      )}
    </Pressable>
  );
}

/**
 * Keyed by its text, so another error mounts a new notice instead of changing the words of the one
 * on show. The text goes through t here, so callers hand it over untranslated.
 */
function Failure({ error }: { error: string }) {
  if (!error) return null;
  return (
    <RevealedPart key={error}>
      <TransientNotice accessibilityRole="alert" style={[styles.error, { color: colors.red }]}>
        {t(error)}
      </TransientNotice>
    </RevealedPart>
  );
}

const ABOVE_COMPOSER = uiSize(72);
const EDGE = uiSize(10);

const looks = themedStyles(() => ({
  card: {
    position: 'absolute',
    paddingBottom: uiSize(8),
    borderRadius: uiSize(20),
    borderWidth: 1,
    borderColor: colors.line,
    overflow: 'hidden',
    backgroundColor: colors.surface,
  },
}));

/**
 * Made once when the module loads, so no theme colour stands here; the views add theirs inline as
 * they render.
 */
const styles = StyleSheet.create({
  edge: { position: 'absolute', left: 0 },
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', paddingLeft: uiSize(16) },
  title: { fontSize: uiSize(13), fontWeight: '600' },
  close: { width: uiSize(44), height: uiSize(44) },
  rows: { flexGrow: 0 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(14),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(16),
  },
  faded: { opacity: 0.5 },
  label: { flex: 1, fontSize: uiSize(16) },
  error: { paddingHorizontal: uiSize(16), fontSize: uiSize(14), lineHeight: uiSize(19) },
});
