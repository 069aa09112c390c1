import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { ActivityScrollingPlate } from '../../frame/plates';
import { MetalClip } from './cards';
import type { RolesScene } from './headings';
import { RolesArt, RolesPaper, Texture } from './pictures';
import { type RolesSkin, useRolesSkin } from './skin';

type RolesPageProps = {
  scene: RolesScene;
  id: string;
  /** Stays below what scrolls. */
  footer?: ReactNode;
  /** Stays above it: the page is a sheet of paper then. */
  header?: ReactNode;
  children: ReactNode;
};

/** A page in the look of the surprise. */
export function RolesPage({ scene, id, footer, header, children }: RolesPageProps) {
  const skin = useRolesSkin();
  const { id: look, bg, inset, px } = skin;
  const isTheatre = look === 'theatre';
  const content = {
    flexGrow: 1,
    paddingHorizontal: px(header ? 17 : inset),
    paddingTop: px(header ? 25 : 0),
    paddingBottom: px(footer ? 0 : 12),
    gap: scene === 'audience' ? 0 : px(7),
  };
  const foot = {
    paddingHorizontal: px(isTheatre ? 16 : 8),
    paddingBottom: px(isTheatre ? 20 : 7),
    paddingTop: px(6),
  };
  return (
    <View testID={id} style={[styles.page, look !== 'garden' && { backgroundColor: bg }]}>
      <Ground skin={skin} scene={scene} />
      {header && <View style={{ marginHorizontal: px(inset) }}>{header}</View>}
      <View style={[styles.body, header !== undefined && { marginHorizontal: px(4) }]}>
        {header && <RolesPaper kind="sheet" />}
        <ServiceScrollView
          testID={`${id}-scroll`}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={content}
          style={styles.scroll}
        >
          {look === 'garden' && <ActivityScrollingPlate />}
          {children}
        </ServiceScrollView>
        {footer && <View style={foot}>{footer}</View>}
        {header && <MetalClip />}
      </View>
    </View>
  );
}

/** How large the leaves are that grow into a page of the workshop. */
const leaves: { readonly [scene in RolesScene]?: readonly [width: number, height: number] } = {
  audience: [104, 120],
  people: [83, 103],
  board: [143, 89],
  conflict: [143, 116],
  complete: [66, 91],
};

/** What lies at the lower end of a page, and how high it is. */
const lowerEnds: { readonly [page: string]: { kind: string; height: number } | undefined } = {
  'workshop mine': { kind: 'desk', height: 108 },
  'workshop release': { kind: 'desk', height: 108 },
  'workshop events': { kind: 'edge', height: 65 },
  'workshop review': { kind: 'edge', height: 65 },
  'theatre mine': { kind: 'edge', height: 65 },
  'theatre release': { kind: 'edge', height: 65 },
};

function Ground({ skin: { id, px, layout }, scene }: { skin: RolesSkin; scene: RolesScene }) {
  const grown = id === 'workshop' ? leaves[scene] : undefined;
  const end = lowerEnds[`${id} ${scene}`];
  return (
    <>
      {id !== 'garden' && <Texture kind="paper" />}
      {id === 'theatre' && (
        <>
          <RolesArt kind="curtain" width={15} style={[styles.placed, styles.left]} />
          <RolesArt kind="curtain" width={15} style={[styles.placed, styles.right]} />
        </>
      )}
      {grown && (
        <RolesArt
          folder="roles-surfaces"
          kind={`leaves-${scene}`}
          width={grown[0]}
          height={grown[1]}
          resizeMode="contain"
          style={[styles.placed, { left: 0, bottom: -layout.bottomInset }]}
        />
      )}
      {end && (
        <RolesArt
          kind={end.kind}
          height={end.height}
          style={[styles.placed, { left: 0, bottom: 0, width: px(layout.refWidth) }]}
        />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, overflow: 'hidden' },
  body: { flex: 1 },
  scroll: { flex: 1 },
  placed: { position: 'absolute' },
  left: { top: 0, left: 0 },
  right: { top: 0, right: 0, transform: [{ scaleX: -1 }] },
});
