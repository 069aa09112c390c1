/*
 * Puts an icon button on a letter and connects it to the sheet of actions. One useEnvelopeActions
 * call holds the state for both: the button opens a step, the sheet shows it, and a notice from
 * the same state appears beside the button.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import type { SocialLetter } from '@/model/letters/social-letter';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { useEnvelopeAppearance } from '../look/appearance';
import { EnvelopeActionSheet } from './action-sheet';
import { type EnvelopeActionOptions, useEnvelopeActions } from './use-envelope-actions';

/**
 * The options of the hook are part of the props; whatever is not letter, isBin or color is passed
 * on to it unchanged.
 */
type EnvelopeActionsProps = EnvelopeActionOptions & {
  letter: SocialLetter;
  /** A bin, which asks at once whether the letter is to go. */
  isBin?: boolean;
  /** Of the icon. */
  color?: string;
};

/** The button with all that can be done with a letter. */
export function EnvelopeActions({ letter, isBin = false, color, ...options }: EnvelopeActionsProps) {
  const { palette } = useEnvelopeAppearance(letter.mode);
  const actions = useEnvelopeActions(letter, options);
  // The id of the notice serves as its key, so a new notice mounts afresh even when its text is
  // the same as before.
  const { notice, isBusy } = actions;
  // The call to open is wrapped so that the press event is not passed as its argument, where a
  // step such as 'recall' can go.
  return (
    <View>
      <IconButton
        icon={isBin ? 'trash' : 'more'}
        size={isBin ? 22 : 24}
        color={color ?? palette.ink}
        label={isBin ? t('Удалить') : `${t('Действия с конвертом')}: ${letter.title}`}
        disabled={isBusy}
        onPress={isBin ? actions.openDelete : () => actions.open()}
        style={styles.button}
      />
      {notice && (
        <View style={styles.notice}>
          <TransientNotice key={notice.id} accessibilityRole="alert" matchIos style={styles.words}>
            {t(visibleError(notice.text))}
          </TransientNotice>
        </View>
      )}
      <EnvelopeActionSheet letter={letter} actions={actions} />
    </View>
  );
}

/**
 * The offset of 46 is the button's width of 44 plus a gap of 2. With pointerEvents set to none,
 * touches pass through the notice to what lies beneath.
 */
const styles = StyleSheet.create({
  button: { width: 44, height: 44 },
  /** Beside the button: below it there may be another letter. */
  notice: { position: 'absolute', top: 0, right: 46, width: 190, zIndex: 1, pointerEvents: 'none' },
  words: {
    padding: 8,
    borderRadius: 10,
    fontSize: 13,
    lineHeight: 17,
    color: '#7c1f2b',
    backgroundColor: '#ffe9ea',
    overflow: 'hidden',
  },
});
