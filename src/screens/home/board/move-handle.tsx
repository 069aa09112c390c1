import { useContext } from 'react';
import { type GestureResponderEvent, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { ContactDragContext } from '../drag/contact-drag';

const steps: { readonly [key: string]: -1 | 1 } = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

type MoveHandleProps = {
  /** The contact's public key. */
  id: string;
  name: string;
  /** From 1 to `count`. */
  place: number;
  count: number;
  onStep: (delta: -1 | 1) => void;
  style?: StyleProp<ViewStyle>;
};

/**
 * Where a contact is picked up at once: elsewhere a finger may want to scroll. Keyboards and screen readers move it from here, a
 * place at a time.
 */
export function MoveHandle({ id, name, place, count, onStep, style }: MoveHandleProps) {
  const drag = useContext(ContactDragContext);
  const touches = {
    onStartShouldSetResponder: () => true,
    onResponderGrant({ nativeEvent: { pageX: x, pageY: y, touches } }: GestureResponderEvent) {
      if (touches.length === 1) drag?.press(id, { x, y }, true);
    },
  };
  const keys = {
    onKeyDown(event: { key: string; preventDefault(): void }) {
      const delta = steps[event.key];
      if (!delta) return;
      event.preventDefault();
      onStep(delta);
    },
  };
  return (
    <View
      {...touches}
      {...keys}
      accessible
      tabIndex={0}
      accessibilityRole="adjustable"
      aria-label={t('Переместить: ') + name}
      aria-valuemin={1}
      aria-valuemax={count}
      aria-valuenow={place}
      accessibilityActions={[
        { name: 'increment', label: t('Ниже') },
        { name: 'decrement', label: t('Выше') },
      ]}
      onAccessibilityAction={({ nativeEvent }) => onStep(nativeEvent.actionName === 'decrement' ? -1 : 1)}
      style={[styles.handle, style]}
    >
      <SectionText aria-hidden style={{ fontSize: uiSize(22), color: colors.muted }}>
        ⠿
      </SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  handle: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
});
