/*
 * Turns the discussed photo, or a pair of photos, into canvases with numbered points and connects
 * touches on them to the thread. ThreadPhotos decides which slots to draw; MessagePhoto hands each
 * loaded photo to a render function, and threadCanvas builds the canvas props from it. LargePhoto
 * feeds the same props to the full-screen view, so points behave alike in both places. The
 * questions, the selected one and the mark being placed live in the ThreadControl that is passed
 * in, and changes go back through its functions.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { PhotoPointQuestionRecord } from '@/model/activities/photo-point/thread-record';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PhotoTag } from '../draft/editor';
import { PhotoPointNote } from '../draft/notices';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointAction, PhotoPointFrame } from '../look/controls';
import type { PhotoPointCanvasProps } from '../photo/canvas';
import { PhotoPointCanvas } from '../photo/canvas';
import { PhotoPointFullscreen } from '../photo/fullscreen';
import { type LoadedPhoto, MessagePhoto } from '../photo/message-photo';
import { useAddHint } from './add-hint';
import { keyOf, type Slot, slotOf } from './questions';
import type { ThreadControl } from './use-thread';

/**
 * Without a comparison, slot 1 falls back to the root photo, so a caller always gets an entry,
 * even if the second photo went away while its slot was still selected.
 */
const photoOf = ({ thread: { root, comparison = root } }: ThreadControl, slot: Slot): ToolEntry =>
  slot ? comparison : root;

/** One of the photos with its points, where a finger can put a new one. */
function threadCanvas(control: ThreadControl, slot: Slot, { url, ratio, onError }: LoadedPhoto): PhotoPointCanvasProps {
  const { thread, question, mark, number, isBusy, isLookedAt, select, putMark } = control;
  // Holds this slot's questions, including those for which isLookedAt is true. Those are dropped
  // only from the drawn markers below, so selectMarker can still find them by key.
  const markers = thread.questions.filter(each => slotOf(each.point) === slot);
  // A selected question takes precedence over a mark that is being placed. With neither there is
  // no point, and the canvas gets the centre with isPlaced false.
  const point = question?.point ?? mark?.point;
  // A point belongs to one slot. With a point on photo 1, the canvas of photo 0 receives { x: 0.5,
  // y: 0.5 } and isPlaced false, so the coordinates of one photo never land on the other.
  const isHere = !!point && slotOf(point) === slot;
  const isFinal = (each: PhotoPointQuestionRecord) => keyOf(each) === thread.finished?.questionKey;
  // The canvas reports only a key, so it is turned back into its question here; a key that matches
  // nothing is ignored.
  const selectMarker = (key: string) => {
    const pressed = markers.find(each => keyOf(each) === key);
    if (pressed) select(pressed);
  };
  return {
    photo: { url, ratio },
    label: photoOf(control, slot).message.attachment?.name ?? t('Покажи где'),
    point: isHere ? point : { x: 0.5, y: 0.5 },
    number,
    isPlaced: isHere,
    isFinal: !!question && isFinal(question),
    markers: markers
      .filter(each => !isLookedAt(each))
      .map(each => ({
        key: keyOf(each),
        point: each.point,
        number: each.number,
        isFinal: isFinal(each),
      })),
    // A new point may belong right beside another one: then that mustn't take the finger.
    onMarker: isBusy || mark ? undefined : selectMarker,
    onPoint: mark && !isBusy ? next => putMark(slot, next) : undefined,
    onError,
  };
}

/**
 * onGone is connected to the first photo only, so losing the second one is not reported through
 * it. onForward receives the entry of the photo whose button was pressed.
 */
type ThreadPhotosProps = {
  control: ThreadControl;
  onReady: () => void;
  onGone: (isGone: boolean, isForGood: boolean) => void;
  onClose: () => void;
  onForward: (entry: ToolEntry) => void;
};

/** The photo that people talk about, or both. */
export function ThreadPhotos({ control, onReady, onGone, onClose, onForward }: ThreadPhotosProps) {
  const {
    talk,
    photo: { aspects },
  } = usePhotoPointLook();
  const {
    chat,
    thread,
    mark,
    question,
    isComparing,
    hasMore,
    isFinished,
    hasAgreed,
    canAsk,
    isBusy,
    slot: shown,
  } = control;
  const isEmpty = !thread.questions.length;
  // A second photo is offered only to the author, and only until there is one: a thread holds at
  // most the root and one comparison.
  const canCompare = hasMore && control.isAuthor && canAsk && !thread.comparison;
  // Built from the root entry, so the key stays the same when a comparison is added. Both hints
  // below share it.
  const photoKey = `${chat.contextKey}:${keyOf({ entry: thread.root })}`;
  const hasCompareHint = useAddHint(photoKey, canCompare, 5000);
  const hasHint = useAddHint(photoKey, canAsk && isEmpty && !mark);
  const slots: Slot[] = thread.comparison ? [0, 1] : [0];
  // A single photo is always drawn. Of two, both are drawn while comparing, while a mark is being
  // placed, or while hasMore is set in an unfinished thread. Otherwise only the current slot
  // remains: finished, not comparing, no mark and shown = 1 leaves just the second photo.
  const isSeen = (slot: Slot) =>
    !thread.comparison || isComparing || (hasMore && !isFinished) || !!mark || slot === shown;
  // Has to stay below the hooks, since React needs them called in the same order on each render.
  // In this look PointRow shows thumbnails of the photos instead.
  if (hasAgreed && !control.isOpen && !hasMore && talk.agreed === 'points') return null;
  // A mark being placed wins over everything and leaves the aspect undefined, as does a single
  // photo with no question selected. Otherwise two photos get 1.98, and a single photo with a
  // selected question gets aspects.discussed.
  const aspect = mark || (!question && !thread.comparison) ? undefined : thread.comparison ? 1.98 : aspects.discussed;
  // Once a question is selected, the add button disappears unless hasMore is set; in an empty
  // thread it shows either way, provided that the user may ask and no mark is waiting.
  const canAdd = canAsk && !mark && (isEmpty || !question || hasMore);
  return (
    <View testID="photo-point-comparison-photos" style={styles.photos}>
      {slots.filter(isSeen).map(slot => (
        <PhotoPointFrame key={slot} style={styles.photo}>
          <MessagePhoto
            chat={chat}
            message={photoOf(control, slot).message}
            onGone={slot ? undefined : onGone}
            onBack={onClose}
          >
            {photo => (
              <PhotoPointCanvas
                {...threadCanvas(control, slot, photo)}
                key={photo.url}
                aspect={aspect}
                maxHeight={thread.comparison ? 280 : 390}
                onReady={onReady}
                action={
                  canAdd
                    ? {
                        label: t('Добавить точку'),
                        hint: hasHint && !slot ? t('Нажми сюда, чтобы добавить точку') : undefined,
                        disabled: isBusy,
                        // Passes the slot of this canvas, so that with two photos in sight the
                        // control knows which one the new point is meant for.
                        run: () => control.add(slot),
                      }
                    : undefined
                }
                onExpand={() => control.enlarge(slot)}
              />
            )}
          </MessagePhoto>
          {isComparing && <PhotoTag text={`${t('Фото')} ${slot + 1}`} />}
          {hasMore && thread.comparison && (
            <ForwardPhoto disabled={isBusy} run={() => onForward(photoOf(control, slot))} />
          )}
        </PhotoPointFrame>
      ))}
      {canCompare && (
        <PhotoPointAction
          id="photo-point-add-photo"
          label={t('Добавить фото для сравнения')}
          icon="compare"
          disabled={isBusy}
          run={() => void control.addComparison()}
        />
      )}
      {hasCompareHint && <PhotoPointNote id="photo-point-compare-hint" text="+ добавить еще для сравнения" />}
    </View>
  );
}

/**
 * Doesn't know which photo it sends: the caller binds the entry in `run`, as ThreadPhotos does for
 * each slot.
 */
export function ForwardPhoto({ disabled, run }: { disabled: boolean; run: () => void }) {
  return (
    <PhotoPointAction
      id="photo-point-forward-photo"
      label={t('Переслать фото')}
      icon="arrow"
      disabled={disabled}
      run={run}
    />
  );
}

/** The photo over the whole window, as good as it was sent. */
export function LargePhoto({ control }: { control: ThreadControl }) {
  const { chat, slot, enlarge } = control;
  // Closing needs undefined and not 0, because 0 is a real slot, the first photo. The back action
  // and the full-screen view share this function.
  const close = () => enlarge(undefined);
  return (
    <MessagePhoto chat={chat} message={photoOf(control, slot).message} isLarge onBack={close}>
      {photo => <PhotoPointFullscreen key={photo.url} {...threadCanvas(control, slot, photo)} onClose={close} />}
    </MessagePhoto>
  );
}

const styles = StyleSheet.create({ photos: { gap: uiSize(12) }, photo: { gap: uiSize(8) } });
