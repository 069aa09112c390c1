/*
 * Shows a person or a group by photo, or by initials where there is none. Face is a circle whose
 * side is given in units of the page; GroupFace draws the larger picture that a look may have for
 * groups, and otherwise falls back to Face.
 */
import { Image, StyleSheet, View } from 'react-native';
import { avatarInitials, photoLabel } from '@/ui/kit/people/avatar-picture';
import { useChallengeLook, useUnits } from './challenge-look';
import { Words } from './words';

type FaceProps = {
  name: string;
  /**
   * An empty string counts as none, since both components only test whether it is truthy.
   */
  photo?: string | undefined;
  /** In units of the page. */
  size: number;
};

/** Somebody, or a group, in the colours of the look. */
export function Face({ name, photo, size }: FaceProps) {
  const { face, paperInk } = useChallengeLook();
  const unit = useUnits();
  // Half of this is the radius, which makes the circle; the hidden overflow of the style cuts the
  // photo to it.
  const side = unit(size);
  return (
    <View style={[styles.face, { width: side, height: side, borderRadius: side / 2, backgroundColor: face }]}>
      {photo ? (
        <Image source={{ uri: photo }} accessibilityLabel={photoLabel(name)} resizeMode="cover" style={styles.photo} />
      ) : (
        <Words aria-hidden size={size * 0.4} colour={paperInk} numberOfLines={1} style={{ fontWeight: '600' }}>
          {avatarInitials(name)}
        </Words>
      )}
    </View>
  );
}

export function GroupFace({ name, photo }: Omit<FaceProps, 'size'>) {
  const { group } = useChallengeLook();
  const unit = useUnits();
  // Initials are drawn only by Face, so a group without a photo goes there even in a look that has
  // a size for group photos.
  if (!photo || !group.photo) return <Face name={name} photo={photo} size={group.face} />;
  const [width, height] = group.photo;
  return (
    <Image
      source={{ uri: photo }}
      accessibilityLabel={photoLabel(name)}
      resizeMode="cover"
      style={{ width: unit(width), height: unit(height), borderRadius: unit(4) }}
    />
  );
}

const styles = StyleSheet.create({
  face: { flexShrink: 0, alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  photo: { width: '100%', height: '100%' },
});
