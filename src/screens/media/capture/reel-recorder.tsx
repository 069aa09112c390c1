import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { t } from '@/core/i18n/language';
import { useScreenInsets, useWindowSize } from '@/platform/window-frame';
import { Button } from '@/ui/kit/controls/button';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { CaptureError, CapturePicture, RecordingClock, RoundButton, Shutter, TurnButton } from './capture-parts';
import { useCapture } from './use-capture';

type ReelRecorderProps = {
  /** On the button that sends, translated. */
  confirmLabel?: string;
  onClose: () => void;
  /**
   * Takes the file over, at the latest when it has ended: it calls `hold` where that is earlier. What it throws before is shown,
   * and the video can be sent again.
   */
  onRecorded: (file: PickedFile, hold: () => void) => Promise<unknown>;
};

const WIDEST = uiSize(330);
const PADDING = uiSize(18);
/** What stands above and below the picture, and some air. */
const BESIDE_PICTURE = uiSize(190);
/** Room for the buttons. */
const NARROWEST = uiSize(230);

/** Records a round video message, over the chat. */
export function ReelRecorder({ confirmLabel, onClose, onRecorded }: ReelRecorderProps) {
  const insets = useScreenInsets();
  const { width, height } = useWindowSize();
  const capture = useCapture({ story: false, onClose });
  const { camera, isBusy, isCallBusy, isPreview } = capture;
  const send = () => {
    const { file } = camera;
    if (!file || isCallBusy) return;
    void capture.handOver(hold => onRecorded({ ...file, caption: '', roundVideo: true }, hold), onClose);
  };
  const side = Math.min(width - uiSize(72), height - insets.top - insets.bottom - BESIDE_PICTURE, WIDEST);
  return (
    <SequencedModal transparent animationType="fade" onRequestClose={capture.goBack}>
      <View style={[styles.page, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
        <View aria-modal style={[styles.card, { width: Math.max(side, NARROWEST) + 2 * PADDING }]}>
          <View style={styles.top}>
            {camera.phase === 'recording' && <RecordingClock elapsed={camera.elapsed} />}
            <View style={styles.close}>
              <RoundButton icon="close" label={t('Закрыть')} onPress={capture.close} />
            </View>
          </View>
          <View style={[styles.picture, { height: side }]}>
            <CapturePicture capture={capture} story={false} />
            {!isPreview && <RoundFrame />}
          </View>
          <CaptureError capture={capture} />
          {isPreview ? (
            <View style={[styles.row, styles.choices]}>
              <View style={styles.button}>
                <Button secondary disabled={isBusy || isCallBusy} onPress={capture.reset}>
                  {t('Перезаписать')}
                </Button>
              </View>
              <View style={styles.button}>
                <Button disabled={isBusy} onPress={send}>
                  {confirmLabel ?? t('Отправить')}
                </Button>
              </View>
            </View>
          ) : (
            <View style={styles.row}>
              <View style={styles.side} />
              <Shutter capture={capture} />
              <View style={styles.side}>
                <TurnButton capture={capture} />
              </View>
            </View>
          )}
        </View>
      </View>
    </SequencedModal>
  );
}

/** The card around a circle: a phone's camera can't be cut round itself. */
function RoundFrame() {
  return (
    <Svg aria-hidden width="100%" height="100%" viewBox="0 0 100 100" style={styles.frame}>
      <Path fill={CARD} fillRule="evenodd" d="M-1-1h102v102H-1zM50 1a49 49 0 1 0 0 98a49 49 0 1 0 0-98z" />
      <Path fill="none" stroke="#aac8e7" strokeWidth={1.2} d="M50 1a49 49 0 1 0 0 98a49 49 0 1 0 0-98z" />
    </Svg>
  );
}

const CARD = '#16304a';

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: '#071d31b3' },
  card: {
    maxHeight: '100%',
    alignItems: 'center',
    gap: uiSize(16),
    paddingHorizontal: PADDING,
    paddingTop: uiSize(10),
    paddingBottom: uiSize(20),
    borderRadius: uiSize(28),
    backgroundColor: CARD,
  },
  top: { width: '100%', minHeight: uiSize(48), alignItems: 'center', justifyContent: 'center' },
  close: { position: 'absolute', right: 0, top: 0 },
  /** Gives way to whatever else has to be seen: a reason, or two buttons one below the other. */
  picture: { flexShrink: 1, minHeight: 0, aspectRatio: 1 },
  frame: { ...StyleSheet.flatten(StyleSheet.absoluteFill), pointerEvents: 'none' },
  row: {
    width: '100%',
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: uiSize(10),
    minHeight: uiSize(72),
  },
  side: { width: uiSize(48) },
  // Each is as wide as its words: they don't fit into halves in every language.
  choices: { flexWrap: 'wrap' },
  button: { flexGrow: 1 },
});
