import { type ReactNode, type RefObject, useRef } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useComposerViewport } from '../keyboard/composer-viewport';
import { focusInto } from '../keyboard/focus';
import { MenuBackdrop } from './anchored-menu';
import { cardLooks } from './card-looks';
import { SequencedModal, type SequencedModalProps } from './sequenced-modal';

type CardWindowProps = Pick<SequencedModalProps, 'visible' | 'onDismiss'> & {
  onClose: () => void;
  /** Whether a press beside the card closes it. */
  closesOutside?: boolean;
  /** Read out for what lies beside the card. */
  outsideLabel?: string;
  /** Where the focus goes first, unless that is the card itself. */
  focus?: RefObject<View | null>;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
};

/** A card in the middle of what the keyboard leaves of the screen, over everything else. */
export function CardWindow(props: CardWindowProps) {
  const { visible, onDismiss, onClose, closesOutside = true, outsideLabel, focus, style, children } = props;
  const card = useRef<View>(null);
  const { ref, onLayout, style: aboveKeyboard } = useComposerViewport();
  return (
    <SequencedModal
      visible={visible}
      transparent
      animationType="fade"
      onRequestClose={onClose}
      onDismiss={onDismiss}
      onShow={() => focusInto((focus ?? card).current)}
    >
      <View ref={ref} aria-modal onLayout={onLayout} style={[cardLooks.room, aboveKeyboard]}>
        <MenuBackdrop onDismiss={onClose} disabled={!closesOutside} label={outsideLabel} color="#102b4480" />
        <View ref={card} style={[cardLooks.card, style]}>
          {children}
        </View>
      </View>
    </SequencedModal>
  );
}
