import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** Stands in a window that opens by itself, and takes the keys of whoever is typing: on its first button they would press that. */
export function Unasked({ children }: { children: ReactNode }) {
  return (
    <View tabIndex={-1} style={styles.room}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ room: { flex: 1, outlineWidth: 0 } });
