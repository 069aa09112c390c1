/*
 * Shows a modal card with two answers, keep the draft or drop it, and reports the choice through
 * `onFinish`: true to save, false not to. It holds no state: the caller owns `open` and `busy` and
 * also has to close the menu after an answer, since neither row calls `onDismiss`. A press on the
 * backdrop or a step back calls `onDismiss` instead, which answers nothing.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { groupProps } from '@/ui/kit/controls/group-props';
import { Icon } from '@/ui/kit/icons/icon';
import { menuKeys } from '@/ui/kit/keyboard/focus';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import type { EnvelopePalette } from '../looks/envelope-look';
import { MailboxMenuItem, menuBox } from './menu-item';

type MailboxDraftMenuProps = {
  mode: SocialLetter['mode'];
  open: boolean;
  /**
   * While true, both rows and the backdrop are disabled and the back surface is off.
   */
  busy: boolean;
  palette: EnvelopePalette;
  onDismiss: () => void;
  onFinish: (save: boolean) => void;
};

/** Asks whoever leaves an unfinished letter whether to keep it. */
export function MailboxDraftMenu({ mode, open, busy, palette, onDismiss, onFinish }: MailboxDraftMenuProps) {
  // Names the whole menu as well as its first row.
  const save = t('Сохранить черновик');
  const item = { palette, disabled: busy };
  return (
    <SequencedModal visible={open} transparent animationType="none" onRequestClose={onDismiss}>
      <TogetherBackSurface onBack={onDismiss} enabled={open && !busy}>
        <MenuBackdrop color="#100c1745" disabled={busy} onDismiss={onDismiss} />
        <View testID={`${mode}-draft-menu`} style={styles.room}>
          <View {...groupProps('menu', save)} style={[menuBox(palette), styles.card]} {...menuKeys}>
            <MailboxMenuItem {...item} label={save} onPress={() => onFinish(true)}>
              <Icon name="arrowDown" size={20} color={palette.accent} />
            </MailboxMenuItem>
            <MailboxMenuItem {...item} label={t('Не сохранять')} onPress={() => onFinish(false)}>
              <Icon name="close" size={20} color={palette.muted} />
            </MailboxMenuItem>
          </View>
        </View>
      </TogetherBackSurface>
    </SequencedModal>
  );
}

/**
 * `box-none` lets touches beside the card fall through the full-size room to the backdrop under
 * it; otherwise the room would swallow the presses that dismiss the menu.
 */
const styles = StyleSheet.create({
  room: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: 16, pointerEvents: 'box-none' },
  card: { width: '100%', maxWidth: 340, borderRadius: 14 },
});
