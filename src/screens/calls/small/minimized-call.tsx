/*
 * Floats a small tile over the app that shows the contact's video, or their avatar while there is
 * none, and leads back to the call on a tap. The layer around it sets where the tile may go:
 * DraggableTile fills its parent and keeps the tile inside, so the layer's top and bottom are the
 * bounds of a drag.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { StreamView } from '@/platform/stream-view';
import { useInsets } from '@/platform/window-frame';
import { Icon } from '@/ui/kit/icons/icon';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors } from '../call-look';
import { hasPeerVideo, type ShownCall } from '../shown-call';
import { DraggableTile } from './draggable-tile';

/** The picture of a video call while the user does something else in the app. */
export function MinimizedVideoCall({ call, onReturn }: { call: ShownCall; onReturn: () => void }) {
  const insets = useInsets();
  // `remote` may be missing; the `remote!` below holds because `hasPeerVideo` gives false without
  // a stream. `camera` is the user's own: while it is on, the caption says so next to the
  // contact's name, since this tile doesn't show the own picture.
  const { contact, camera, remote } = call;
  const { name } = contact;
  return (
    <View style={[styles.layer, { top: insets.top + uiSize(12), bottom: insets.bottom + uiSize(86) }]}>
      <DraggableTile label={t('Вернуться к видеозвонку')} onTap={onReturn} width={132} height={176}>
        {hasPeerVideo(call) ? (
          <StreamView stream={remote!} isAbove style={styles.fill} />
        ) : (
          <View style={[styles.fill, styles.centred]}>
            <CallAvatar name={name} photo={contact.photo || contact.profilePhoto} size={64} halo={72} />
          </View>
        )}
        <View style={styles.badge}>
          <Icon name="fullscreen" size={16} color={callColors.ink} />
        </View>
        <SectionText numberOfLines={1} style={styles.name}>
          {camera === 'on' ? `${name} · ${t('Камера включена')}` : name}
        </SectionText>
      </DraggableTile>
    </View>
  );
}

/**
 * `box-none` lets touches beside the tile reach the app under the layer. The badge and the name
 * stay above the picture by their `zIndex`.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', left: 0, right: 0, pointerEvents: 'box-none' },
  fill: { ...StyleSheet.absoluteFill },
  centred: { alignItems: 'center', justifyContent: 'center' },
  badge: {
    position: 'absolute',
    zIndex: 2,
    top: uiSize(7),
    right: uiSize(7),
    padding: uiSize(5),
    borderRadius: uiSize(13),
    backgroundColor: callColors.veil,
  },
  name: {
    position: 'absolute',
    zIndex: 2,
    left: 0,
    right: 0,
    bottom: 0,
    paddingHorizontal: uiSize(9),
    paddingVertical: uiSize(5),
    fontSize: uiSize(12),
    color: callColors.ink,
    backgroundColor: callColors.veil,
  },
});
