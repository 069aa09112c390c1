/*
 * Builds the frame of a page: a ground behind everything, then an optional header, the scrolling
 * content and an optional footer. Giving a header changes more than the top, since the body then
 * becomes a sheet of paper with a clip and has its own paddings. `Ground` reads the same look and
 * adds the decoration that belongs to the scene.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import type { RoleScene } from '../../frame/looks/activity-look';
import { ActivityScrollingPlate } from '../../frame/plates';
import { RolesArt, RolesPaper, Texture } from './pictures';
import { useRolesLook } from './roles-look';

type RolesPageProps = {
  scene: RoleScene;
  id: string;
  /** Stays below what scrolls. */
  footer?: ReactNode;
  /** Stays above it: the page is a sheet of paper then. */
  header?: ReactNode;
  children: ReactNode;
};

/** A page in the look of the surprise. */
export function RolesPage({ scene, id, footer, header, children }: RolesPageProps) {
  const { bg, page, px } = useRolesLook();
  const { inset, isClear, foot } = page;
  // On a sheet the content starts 25 lower, and side padding is 17 instead of the page's inset.
  // The space at the bottom is dropped when there is a footer, which brings its own padding.
  const content = {
    flexGrow: 1,
    paddingHorizontal: px(header ? 17 : inset),
    paddingTop: px(header ? 25 : 0),
    paddingBottom: px(footer ? 0 : 12),
    gap: scene === 'audience' ? 0 : px(7),
  };
  const end = { paddingHorizontal: px(foot.side), paddingBottom: px(foot.bottom), paddingTop: px(6) };
  // Order decides what covers what: the ground comes first, the sheet before the scrolling
  // content, and the clip last. The clip is 51 high and starts 23 above the body, so 28 of it lies
  // over the sheet.
  return (
    <View testID={id} style={[styles.page, !isClear && { backgroundColor: bg }]}>
      <Ground scene={scene} />
      {header && <View style={{ marginHorizontal: px(inset) }}>{header}</View>}
      <View style={[styles.body, header !== undefined && { marginHorizontal: px(4) }]}>
        {header && <RolesPaper kind="sheet" />}
        <ServiceScrollView
          testID={`${id}-scroll`}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={content}
          style={styles.scroll}
        >
          <ActivityScrollingPlate />
          {children}
        </ServiceScrollView>
        {footer && <View style={end}>{footer}</View>}
        {header && (
          <RolesArt
            folder="roles-surfaces"
            kind="metalClip"
            width={46}
            height={51}
            style={[styles.placed, { left: px(29), top: -px(23) }]}
          />
        )}
      </View>
    </View>
  );
}

function Ground({ scene }: { scene: RoleScene }) {
  const { page, px, layout } = useRolesLook();
  const { isClear, hasCurtains, leaves, ends } = page;
  // `info` has no leaves or end picture, and the empty array leaves both undefined. It does not
  // borrow those of `review` here, unlike in the heading.
  const [grown, end] = scene === 'info' ? [] : [leaves?.[scene], ends?.[scene]];
  return (
    <>
      {!isClear && <Texture kind="paper" />}
      {hasCurtains && (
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
          kind={end.picture}
          height={end.height}
          style={[styles.placed, { left: 0, bottom: 0, width: px(layout.refWidth) }]}
        />
      )}
    </>
  );
}

/**
 * Clipping on the page cuts off decoration that hangs over its edges, such as leaves moved down by
 * the bottom inset. The right curtain is the left one's picture, mirrored.
 */
const styles = StyleSheet.create({
  page: { flex: 1, overflow: 'hidden' },
  body: { flex: 1 },
  scroll: { flex: 1 },
  placed: { position: 'absolute' },
  left: { top: 0, left: 0 },
  right: { top: 0, right: 0, transform: [{ scaleX: -1 }] },
});
