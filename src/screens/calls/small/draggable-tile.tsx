import { type ReactNode, useLayoutEffect, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors } from '../call-look';
import { createTileDrag } from './tile-drag';

type DraggableTileProps = {
  children: ReactNode;
  /** Translated: what a tap does. */
  label: string;
  onTap: () => void;
  /** In design units. */
  width?: number;
  height?: number;
};

/** A small picture that floats over its frame, can be moved in it, and reacts to a tap. */
export function DraggableTile({ children, label, onTap, width = 108, height = 144 }: DraggableTileProps) {
  const size = { width: uiSize(width), height: uiSize(height) };
  const [drag] = useState(() => createTileDrag(size));
  const [isPlaced, setPlaced] = useState(false);
  useLayoutEffect(() => {
    drag.onTap = onTap;
  });
  const onKeyDown = ({ key, repeat }: { key: string; repeat: boolean }) => {
    if (key === 'Enter' && !repeat) onTap();
  };
  return (
    <View
      onLayout={({ nativeEvent }) => {
        drag.fit(nativeEvent.layout);
        setPlaced(true);
      }}
      style={styles.frame}
    >
      <Animated.View
        {...drag.handlers}
        {...{ onKeyDown }}
        accessible
        tabIndex={0}
        accessibilityRole="button"
        accessibilityLabel={label}
        onAccessibilityTap={onTap}
        style={[styles.tile, size, { transform: drag.position.getTranslateTransform() }, !isPlaced && styles.hidden]}
      >
        {children}
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
  tile: {
    position: 'absolute',
    overflow: 'hidden',
    borderRadius: uiSize(18),
    borderWidth: 1,
    borderColor: '#ffffff3d',
    backgroundColor: callColors.scene,
    // The page must not scroll under a finger that moves the tile.
    ...{ touchAction: 'none' },
  },
  hidden: { opacity: 0 },
});
