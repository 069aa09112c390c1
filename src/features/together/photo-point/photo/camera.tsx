/*
 * Shows a live camera finder and hands one shot, or a text about its failure, to the caller.
 * `CameraView` reports that it is ready, which opens the two capture buttons; a press runs
 * `shoot`, which waits for the picture and then gives it away, throws it away or reports a
 * failure. The refs hold what must be read at that very moment, after a wait or between two draws,
 * while the state drives the look of the buttons. The screen does not remove itself: it calls
 * `onClose`, and the caller takes it down.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import { type CameraHandle, CameraView } from '@/platform/camera-view';
import { files } from '@/platform/files';
import { useWindowSize } from '@/platform/window-frame';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { PhotoPointLobbyHeading } from '../lobby/heading';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, PhotoPointFrame, PhotoPointPanel } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { PhotoPointSurface } from '../look/surface';
import { PhotoPointTag } from '../look/tag';
import { PhotoPointStationery } from '../look/texture';
import { PHOTO_UNREADABLE } from './prepared-photo';

type PhotoPointCameraProps = {
  /** The file is the caller's. */
  onShot: (file: PickedFile) => void;
  /**
   * The gallery is opened by the caller. Its button stays usable while the camera is not ready, so
   * a device without a working camera still has a way on.
   */
  onGallery: () => void;
  /** With a text for the user. */
  onFailure: (text: string) => void;
  onClose: () => void;
};

export const CAMERA_UNAVAILABLE = 'Камера недоступна. Выберите фото из галереи.';

/** Takes one photo. It closes by itself when the app is left. */
export function PhotoPointCamera({ onShot, onGallery, onFailure, onClose }: PhotoPointCameraProps) {
  const { strip, lobby, camera: look } = usePhotoPointLook();
  // Held sideways, the phone has room for the finder and the buttons alone.
  const isLow = useWindowSize().height < 480;
  const camera = useRef<CameraHandle>(null);
  const [isReady, setReady] = useState(false);
  const [isShooting, setShooting] = useState(false);
  // A ref, since a second press can arrive before `isShooting` has been drawn. Nothing sets it
  // back, so one mount takes at most one picture, even when that one fails.
  const hasShot = useRef(false);
  const isShown = useShown();
  const isVisible = useAppVisible();
  // The screen may be mounted while the app is not visible. It then waits to be visible once
  // before a loss of visibility closes it; otherwise it would close at once.
  const wasVisible = useRef(isVisible);
  useEffect(() => {
    if (isVisible) wasVisible.current = true;
    else if (wasVisible.current) onClose();
  }, [isVisible, onClose]);

  // Does nothing before the camera is mounted or after the first press. Each later ending is one
  // of three: the file is discarded, goes to `onShot`, or `onFailure` gets a text.
  const shoot = async () => {
    if (hasShot.current || !camera.current) return;
    hasShot.current = true;
    setShooting(true);
    // A rejected promise becomes undefined, so an error and an absent picture take the same way to
    // `onFailure` below.
    const shot = await camera.current.takePicture(1).catch(() => undefined);
    // The user may have left during the wait. Nobody would take the file then, so it is removed
    // here, and no failure is told either.
    if (!isShown.current || appState.current !== 'active') {
      if (shot) await discardPicked(shot.uri);
    } else if (shot) {
      // A file whose info or size is absent counts as 0 bytes rather than stopping the shot.
      const size = (await files.info(shot.uri))?.size ?? 0;
      // The order of the spreads matters: `id`, `name` and `size` replace those of the shot, and
      // what `classifyPicked` finds from the fixed name replaces all before it. The file's address
      // serves as its id.
      onShot({ ...shot, id: shot.uri, name: 'photo.jpg', size, ...classifyPicked('photo.jpg') });
    } else {
      onFailure(PHOTO_UNREADABLE);
    }
  };
  // For the capture buttons only; the gallery button looks at `isShooting` alone.
  const isOff = !isReady || isShooting;
  const Card = look.isOnCard ? PhotoPointPanel : View;
  const take = { disabled: isOff, run: () => void shoot() };
  // The camera is mounted only while the app is visible, so `camera.current` is empty at other
  // times. In a window 400 high `isLow` holds: tag and heading go, and the finder may shrink to
  // 140 scaled units instead of 280.
  return (
    <PhotoPointSurface stage="lobby" title={t('Покажи где')} onClose={onClose}>
      <View testID="photo-point-live-camera" style={[styles.fill, { paddingLeft: uiSize(lobby.binding) }]}>
        {strip?.tag && !isLow && (
          <View style={styles.tag}>
            <PhotoPointTag {...strip.tag} />
          </View>
        )}
        <Card style={styles.page}>
          <PhotoPointStationery />
          {!isLow && (
            <PhotoPointLobbyHeading
              title={t('Покажи где')}
              subtitle={t('Сделайте фото нужного места на устройстве.')}
            />
          )}
          <PhotoPointFrame style={styles.finder}>
            <View style={[styles.ground, { minHeight: uiSize(isLow ? 140 : 280) }]}>
              {isVisible && (
                <CameraView
                  ref={camera}
                  mode="picture"
                  facing="back"
                  videoQuality="1080p"
                  bitsPerSecond={0}
                  onReady={() => setReady(true)}
                  onFailure={() => onFailure(CAMERA_UNAVAILABLE)}
                  style={StyleSheet.absoluteFill}
                />
              )}
              {look.hasCorners && <Corners />}
            </View>
          </PhotoPointFrame>
          <View style={styles.actions}>
            <PhotoPointAction
              id="photo-point-camera-gallery"
              label={t('Галерея')}
              icon="gallery"
              disabled={isShooting}
              run={onGallery}
              style={styles.action}
            />
            {look.shutter !== 'none' && (
              <PhotoPointButton
                id="photo-point-shutter"
                label={t('Сделать снимок')}
                disabled={isOff}
                onPress={take.run}
                style={styles.shutter}
              >
                {look.shutter === 'camera' && <PhotoPointIcon name="camera" size={30} color="#172534" />}
              </PhotoPointButton>
            )}
            <PhotoPointAction
              {...take}
              id="photo-point-camera-capture"
              label={t('Снять')}
              icon={look.shutter === 'none' ? 'camera' : undefined}
              primary
              style={styles.action}
            />
          </View>
        </Card>
      </View>
    </PhotoPointSurface>
  );
}

/** As in the finder of a camera. */
function Corners() {
  // The drawing is stretched to the finder, whatever its shape, so the corners keep to its edges.
  // In a finder of 600 × 300 the 17 units of margin become 34 at the sides and 17 at the top. It
  // takes no touches.
  return (
    <Svg
      aria-hidden
      width="100%"
      height="100%"
      viewBox="0 0 300 300"
      preserveAspectRatio="none"
      style={[StyleSheet.absoluteFill, styles.untouchable]}
    >
      <Path
        d="M17 45V22a5 5 0 0 1 5-5h23M255 17h23a5 5 0 0 1 5 5v23M283 255v23a5 5 0 0 1-5 5h-23M45 283H22a5 5 0 0 1-5-5v-23"
        fill="none"
        stroke="#ffffffd9"
        strokeWidth={2.8}
        strokeLinecap="round"
      />
    </Svg>
  );
}

/**
 * `shutter` is a circle because its radius of 33 is half of 66 and both are scaled alike; change
 * them together.
 */
const styles = StyleSheet.create({
  fill: { flexGrow: 1 },
  tag: { paddingBottom: uiSize(10), paddingHorizontal: uiSize(14) },
  page: { flexGrow: 1, gap: uiSize(14), padding: uiSize(14) },
  finder: { flexGrow: 1 },
  ground: { flex: 1, borderRadius: uiSize(10), backgroundColor: '#101820', overflow: 'hidden' },
  untouchable: { pointerEvents: 'none' },
  actions: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  action: { flex: 1 },
  shutter: {
    width: uiSize(66),
    height: uiSize(66),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 4,
    borderColor: '#8899a6',
    borderRadius: uiSize(33),
    backgroundColor: '#ffffff',
  },
});
