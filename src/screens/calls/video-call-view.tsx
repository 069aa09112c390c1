/*
 * Stacks a video call in layers: the scene at the bottom, then a press area, the own picture in a
 * tile, the header, the controls and the sound sheet. Later layers lie over earlier ones, and the
 * header and controls let touches through where they have no content. Their measured heights flow
 * back into state and place the tile and the contact's details between them. Whether the controls
 * are hidden is not stored but worked out in each render from the phase, the error, the sheet and
 * the moment of the last tap.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { callLabel, callRouteLabel } from '@/calls/state/call-labels';
import { t } from '@/core/i18n/language';
import { StreamView } from '@/platform/stream-view';
import { useInsets } from '@/platform/window-frame';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { AudioSheet } from './audio-sheet';
import { CallBackdrop } from './call-backdrop';
import { useCallDuration } from './call-duration';
import { callColors, callTexts } from './call-look';
import { CallPerson } from './call-person';
import { MinimizeButton, RoundButton } from './controls/round-button';
import { type CallScreenProps, hasPeerVideo, isOwnVideoMirrored, type ShownCall } from './shown-call';
import { DraggableTile } from './small/draggable-tile';
import { VideoControls } from './video-controls';

/** A call with pictures, over the whole window. A tap on the picture hides what lies over it. */
export function VideoCallView({ call, error, actions }: CallScreenProps) {
  const insets = useInsets();
  const { phase, session, local, camera, peerMicrophone } = call;
  // The `moment` for which the user hid the controls, or empty. The empty text never equals a
  // moment, which has at least its two spaces.
  const [hiddenFor, setHiddenFor] = useState('');
  const [isFitted, setFitted] = useState(false);
  const [isSheetOpen, setSheetOpen] = useState(false);
  // A first guess until `onLayout` gives the real height, as for the controls below. The measured
  // heights include the window's insets, since those are part of the padding.
  const [headerHeight, setHeaderHeight] = useState(uiSize(96));
  const [controlsHeight, setControlsHeight] = useState(uiSize(190));

  const isActive = phase === 'active';
  // Whatever is new brings the controls back.
  const moment = `${session} ${phase} ${error}`;
  // Hiding holds just for the moment it was asked for. In an active session "s1" a tap stores "s1
  // active "; another session gives another moment, and the controls are back. An error or an open
  // sheet shows them too, and outside the active phase they can't be hidden.
  const isHidden = isActive && !error && !isSheetOpen && hiddenFor === moment;
  const toggleControls = () => setHiddenFor(isHidden ? '' : moment);
  useEffect(() => {
    // The button for the sheet is there just in the active phase. Without this the flag would stay
    // true and keep the sheet open after the call has left that phase.
    if (!isActive) setSheetOpen(false);
  }, [isActive]);

  const overlay = [isHidden && coveredStyle, isHidden && styles.hidden];
  // With the controls hidden the insets must be added by hand; otherwise they are already in the
  // two heights. A new frame makes the tile refit in proportion: at 300 of 400 possible units
  // down, it goes to 450 when the room grows to 600.
  const tileFrame = isHidden
    ? { top: insets.top + uiSize(12), bottom: insets.bottom + uiSize(12) }
    : { top: headerHeight + uiSize(8), bottom: controlsHeight };
  return (
    <View aria-modal style={styles.screen}>
      <Scene call={call} isFitted={isFitted} top={headerHeight} bottom={controlsHeight} />
      {isActive && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t(isHidden ? 'Показать управление звонком' : 'Скрыть управление звонком')}
          onPress={toggleControls}
          style={styles.fill}
        />
      )}
      {isActive && local && camera === 'on' && (
        <View style={[styles.tileFrame, tileFrame]}>
          <DraggableTile label={t('Переместить своё видео')} onTap={toggleControls}>
            <StreamView stream={local} isMirrored={isOwnVideoMirrored(call)} isAbove style={styles.fill} />
            <SectionText style={styles.you}>{t('Вы')}</SectionText>
          </DraggableTile>
        </View>
      )}
      <View
        {...(isHidden && covered)}
        onLayout={({ nativeEvent }) => setHeaderHeight(nativeEvent.layout.height)}
        style={[styles.header, { paddingTop: insets.top + uiSize(8) }, overlay]}
      >
        <View style={styles.headerLine}>
          {phase !== 'incoming' && phase !== 'ended' && (
            <MinimizeButton label={t('Свернуть видеозвонок')} onPress={actions.minimize} />
          )}
          <View style={styles.words}>
            <SectionText accessibilityRole="header" numberOfLines={1} style={styles.name}>
              {call.contact.name}
            </SectionText>
            <HeaderStatus call={call} isShown={!isHidden} />
          </View>
          {isActive && (
            <>
              <RoundButton
                icon={isFitted ? 'fullscreenExit' : 'fullscreen'}
                label={t(isFitted ? 'Заполнить экран видео' : 'Показать видео целиком')}
                onPress={() => setFitted(!isFitted)}
              />
              <RoundButton icon="speaker" label={t('Настройки звука видеозвонка')} onPress={() => setSheetOpen(true)} />
            </>
          )}
        </View>
        {isActive && hasPeerVideo(call) && peerMicrophone === 'muted' && (
          <View style={styles.muted}>
            <Icon name="micOff" size={18} color={callColors.ink} />
            <SectionText style={callTexts.small}>{t('Микрофон собеседника выключен')}</SectionText>
          </View>
        )}
      </View>
      <View
        {...(isHidden && covered)}
        onLayout={({ nativeEvent }) => setControlsHeight(nativeEvent.layout.height)}
        style={[styles.controls, { paddingBottom: insets.bottom + uiSize(18) }, overlay]}
      >
        <VideoControls call={call} error={error} actions={actions} />
      </View>
      <AudioSheet call={call} isOpen={isSheetOpen} onClose={() => setSheetOpen(false)} />
    </View>
  );
}

type SceneProps = {
  call: ShownCall;
  isFitted: boolean;
  /** What lies over it there. */
  top: number;
  /**
   * Both bounds apply to the block with the contact; a stream fills the whole scene and runs under
   * the header and controls.
   */
  bottom: number;
};

/** The contact, oneself before they are there, or who is being called. */
function Scene({ call, isFitted, top, bottom }: SceneProps): ReactNode {
  const { phase, contact, remote, local, camera } = call;
  const isPeer = hasPeerVideo(call);
  // `incoming` is left out, as the camera comes on after the answer, and in the active phase the
  // own picture belongs to the tile. `isPeer` needs that phase, so the two are never true
  // together.
  const isOwn = ['preparing', 'calling', 'ringing', 'connecting'].includes(phase) && camera === 'on';
  // Can be undefined even with `isOwn` true, when the camera is on but there is no `local` stream;
  // the contact is drawn then.
  const stream = isPeer ? remote : isOwn ? local : undefined;
  return (
    <>
      <CallBackdrop />
      {stream ? (
        <StreamView
          stream={stream}
          isMirrored={!isPeer && isOwnVideoMirrored(call)}
          fit={isFitted ? 'contain' : 'cover'}
          style={styles.fill}
        />
      ) : (
        <View style={[styles.person, { top, bottom }]}>
          <CallPerson contact={contact}>
            <SectionText numberOfLines={2} style={callTexts.name}>
              {contact.name}
            </SectionText>
            <SectionText style={callTexts.status}>{whyNoPicture(call)}</SectionText>
            {phase === 'incoming' && (
              <SectionText style={callTexts.small}>{t('Камера включится после ответа')}</SectionText>
            )}
          </CallPerson>
        </View>
      )}
    </>
  );
}

function whyNoPicture(call: ShownCall): string {
  if (call.phase !== 'active') return callLabel(call);
  if (call.peerCamera === 'off') return t('Собеседник выключил камеру');
  if (call.peerCamera === 'interrupted') return t('Камера собеседника приостановлена');
  // What remains is an active call where the contact's camera is neither off nor interrupted, so
  // `remote` is what is missing.
  return t('Ожидаем видео собеседника…');
}

/** It alone is drawn every second. */
function HeaderStatus({ call, isShown }: { call: ShownCall; isShown: boolean }) {
  const { phase } = call;
  // Called before the early return, as React needs the same hooks in each render. The flag is
  // false while the header is hidden or the call isn't active, when the time is not seen.
  const time = useCallDuration(call, isShown && phase === 'active');
  if (phase === 'ended') return <SectionText style={styles.detail}>{t('Видеозвонок')}</SectionText>;
  return (
    <SectionText numberOfLines={1} style={styles.detail}>
      {phase === 'active' ? time : t('RUVI · видеозвонок')} · {callRouteLabel(call)}
    </SectionText>
  );
}

/**
 * `marginRight: 'auto'` on `words` pushes the buttons after it to the right edge, while
 * `flexShrink` lets a long name be cut. `tileFrame` is `box-none` so that a press beside the tile
 * still reaches the area that toggles the controls.
 */
const styles = StyleSheet.create({
  screen: { flex: 1, overflow: 'hidden', backgroundColor: callColors.scene },
  fill: { ...StyleSheet.absoluteFill },
  hidden: { opacity: 0 },
  person: { position: 'absolute', left: 0, right: 0 },
  tileFrame: { position: 'absolute', left: 0, right: 0, pointerEvents: 'box-none' },
  you: {
    position: 'absolute',
    zIndex: 2,
    left: uiSize(8),
    bottom: uiSize(6),
    paddingHorizontal: uiSize(7),
    paddingVertical: uiSize(2),
    borderRadius: uiSize(9),
    overflow: 'hidden',
    fontSize: uiSize(12),
    color: callColors.ink,
    backgroundColor: callColors.veil,
  },
  header: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    gap: uiSize(8),
    paddingHorizontal: uiSize(12),
    paddingBottom: uiSize(8),
    pointerEvents: 'box-none',
  },
  headerLine: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8), pointerEvents: 'box-none' },
  words: {
    flexShrink: 1,
    marginRight: 'auto',
    paddingHorizontal: uiSize(12),
    paddingVertical: uiSize(6),
    borderRadius: uiSize(16),
    backgroundColor: callColors.veil,
  },
  name: { fontSize: uiSize(17), lineHeight: uiSize(22), fontWeight: '600', color: callColors.ink },
  detail: {
    fontSize: uiSize(13),
    lineHeight: uiSize(18),
    fontVariant: ['tabular-nums'],
    color: callColors.soft,
  },
  muted: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: uiSize(8),
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(8),
    borderRadius: uiSize(18),
    backgroundColor: callColors.veil,
  },
  controls: {
    position: 'absolute',
    left: 0,
    right: 0,
    bottom: 0,
    alignItems: 'center',
    gap: uiSize(10),
    paddingTop: uiSize(10),
    paddingHorizontal: uiSize(12),
    pointerEvents: 'box-none',
  },
});
