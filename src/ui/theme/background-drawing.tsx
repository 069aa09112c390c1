import { StyleSheet, View } from 'react-native';
import { Svg, type SvgProps } from 'react-native-svg';

/** A drawing that fills its container, below the content that follows it. */
export function BackgroundDrawing(props: SvgProps) {
  return (
    // For phones, 100% of a container with a padding is less than all of it.
    <View style={styles.fill}>
      <Svg {...props} width="100%" height="100%" aria-hidden />
    </View>
  );
}

const styles = StyleSheet.create({ fill: { ...StyleSheet.absoluteFill, pointerEvents: 'none' } });
