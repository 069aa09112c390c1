import { StyleSheet, View } from 'react-native';
import { SectionText } from './section-text';
import { uiSize } from './ui-scale';

type CountBadgeProps = {
  count: number;
  /** Read out before the number; translated. */
  label: string;
  /** Something was missed, rather than waits. */
  missed?: boolean;
};

const MOST = 99;
// White figures stand out from these, whatever the theme.
const BLUE = '#229bff';
const RED = '#d93e4b';

/** A number at the upper right corner of the icon that it is drawn over. */
export function CountBadge({ count, label, missed = false }: CountBadgeProps) {
  if (count <= 0) return null;
  return (
    <View
      accessible
      role="img"
      aria-label={label + count}
      style={[styles.badge, { backgroundColor: missed ? RED : BLUE }]}
    >
      <SectionText matchIos style={styles.number}>
        {count > MOST ? `${MOST}+` : count}
      </SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  badge: {
    position: 'absolute',
    top: uiSize(-7),
    right: uiSize(-10),
    minWidth: uiSize(20),
    height: uiSize(20),
    paddingHorizontal: uiSize(5),
    borderRadius: uiSize(10),
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  number: { fontSize: uiSize(11), fontWeight: '700', fontVariant: ['tabular-nums'], color: '#ffffff' },
});
