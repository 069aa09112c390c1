import { Image, type ImageStyle, type StyleProp, StyleSheet, View } from 'react-native';
import { artwork } from '@/platform/artwork';
import { covered } from '@/ui/kit/windows/covered';
import { useActivityAppearance } from '../../frame/activity-styles';
import type { RoleSurface } from '../../frame/looks/role-dress';
import { ActivityNineSlice } from '../../frame/nine-slice';
import { useRolesLook } from './roles-look';

type RolesArtProps = {
  /** The name of the picture, without that of the look. */
  kind: string;
  folder?: 'roles-reference' | 'roles-surfaces';
  /** In units of the look; without it as wide as what is around. */
  width?: number;
  height?: number;
  radius?: number;
  resizeMode?: 'cover' | 'contain' | 'stretch';
  style?: StyleProp<ImageStyle>;
};

/** A picture of the look. */
export function RolesArt({ kind, folder = 'roles-reference', width, height, radius, ...rest }: RolesArtProps) {
  const { id } = useActivityAppearance('surprise');
  const { px } = useRolesLook();
  const { resizeMode = 'cover', style } = rest;
  const size = { width: width === undefined ? '100%' : px(width), height: height === undefined ? '100%' : px(height) };
  return (
    <Image
      {...covered}
      source={artwork(`${folder}/${id}-${kind}`)}
      resizeMode={resizeMode}
      fadeDuration={0}
      style={[styles.untouchable, size as ImageStyle, radius !== undefined && { borderRadius: px(radius) }, style]}
    />
  );
}

/** Stretched over the whole element around it. */
export function Texture({ kind }: { kind: string }) {
  return <RolesArt kind={kind} resizeMode="stretch" style={StyleSheet.absoluteFill} />;
}

/** The ground of the element around it; nothing where the look has none. It comes before all that lies on it. */
export function RolesSurface({ kind }: { kind: RoleSurface }) {
  const { id } = useActivityAppearance('surprise');
  const size = useRolesLook().surfaces[kind];
  if (!size) return null;
  const [width, height, left, top, right, bottom] = size;
  const source = artwork(`roles-surfaces/${id}-${kind}`);
  return <ActivityNineSlice art={{ source, width, height, left, top, right, bottom }} />;
}

/** The surface of a card. Where pages are dark, something light is there before the drawing: else nobody could read the card. */
export function RolesPaper({ kind }: { kind: RoleSurface }) {
  const { pageInk, paper } = useRolesLook();
  return (
    <>
      {pageInk && <View style={[styles.paper, { backgroundColor: paper }]} />}
      <RolesSurface kind={kind} />
    </>
  );
}

const styles = StyleSheet.create({
  untouchable: { flexShrink: 0, pointerEvents: 'none' },
  // Within the edges of the drawing.
  paper: { position: 'absolute', top: 6, right: 6, bottom: 6, left: 6 },
});
