/*
 * Draws a row of equally wide tabs and reports a press on one that isn't chosen. It holds no
 * state: the caller passes the chosen place and must change it in `onChange`, or the row stays as
 * it was.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { RolesLabel } from '../look/cards';
import { useRolesLook } from '../look/roles-look';

/**
 * `onChange` isn't told which tab was pressed, which is enough for two lists but not for three.
 * The titles also serve as keys, so they must differ.
 */
type TabsProps = {
  /** Translated. */
  titles: readonly string[];
  /** The place of the list that is shown. */
  chosen: number;
  /** Not called for that one. */
  onChange: () => void;
};

/** Lists of which one is shown. */
export function Tabs({ titles, chosen, onChange }: TabsProps) {
  const { px, tab, accent, ink, line } = useRolesLook();
  return (
    <View accessibilityRole="tablist" style={[styles.tabs, { gap: px(tab ? 8 : 0) }]}>
      {titles.map((title, place) => {
        const isChosen = place === chosen;
        // A look with `tab` fills the chosen one as a pill; the others underline it and give the
        // rest a hairline.
        const look = tab
          ? { borderRadius: px(20), backgroundColor: isChosen ? tab.ground : undefined }
          : { borderBottomWidth: isChosen ? 2 : StyleSheet.hairlineWidth, borderColor: isChosen ? accent : line };
        return (
          <Pressable
            key={title}
            accessibilityRole="tab"
            aria-selected={isChosen}
            onPress={() => !isChosen && onChange()}
            style={[styles.tab, look]}
          >
            <RolesLabel style={{ fontWeight: '600', color: isChosen && tab ? tab.ink : ink }}>{title}</RolesLabel>
          </Pressable>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  tabs: { flexDirection: 'row' },
  tab: { flex: 1, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
});
