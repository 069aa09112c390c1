/*
 * Runs the way from a press to a finished picture: it gets a photo through `pickPhoto`, has it cut
 * in `PhotoCropEditor` and gives the result to `onPhoto`. `pickPhoto` waits on a promise while the
 * editor is open; the promise's resolver lies in the `answer` ref, and `settle` calls it with the
 * chosen part or null. A photo can come from choosing, from the camera, or from a camera visit
 * whose result is picked up on mounting. One pick runs at a time.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { takeFor, takenMeanwhile } from '@/screens/media/picking/camera-app';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import type { IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { PhotoCropEditor } from './crop-editor';
import type { PhotoCropRect, PhotoVariant } from './crop-geometry';
import { type PhotoCropAsset, type PhotoOrder, pickPhoto } from './pick-photo';

type PhotoPickerProps = {
  /** Takes the picture as a data URL. */
  onPhoto: (photo: string) => void;
  /** Takes the empty text when a pick begins, and a translated one when it fails. */
  onError: (text: string) => void;
  onBusy?: (isBusy: boolean) => void;
  /** What is pressed; without it a button or, with `link`, an underlined text. */
  children?: ReactNode;
  /** Translated. */
  label?: string;
  link?: boolean;
  /** Of the button. */
  icon?: IconName;
  disabled?: boolean;
  variant?: PhotoVariant;
  /** The photo is taken now, not chosen: names what it is for, see `takeFor`. */
  takenFor?: string;
};

/** Lets people set a picture: one photo, cut to the shape that the picture has. */
export function PhotoPicker(props: PhotoPickerProps) {
  const { children, link = false, disabled = false, variant = 'avatar' } = props;
  const { isBusy, asset, pick, settle } = usePhotoPick(props, variant);
  const label = props.label ?? t('Выбрать фото');
  const text = isBusy ? t('Готовим фото…') : label;
  // The caller's `disabled` blocks pressing too, but the text about preparing appears just for a
  // pick of our own.
  const isOff = isBusy || disabled;
  return (
    <>
      {children || link ? (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={label}
          disabled={isOff}
          onPress={pick}
          style={[styles.face, variant === 'cover' && styles.lowFace, isOff && styles.faded]}
        >
          {children ?? <SectionText style={[styles.link, { color: colors.blue }]}>{text}</SectionText>}
        </Pressable>
      ) : (
        <Button secondary disabled={isOff} onPress={pick} {...(props.icon && { icon: props.icon })}>
          {text}
        </Button>
      )}
      {asset && <PhotoCropEditor asset={asset} variant={variant} onResult={settle} />}
    </>
  );
}

function usePhotoPick({ onPhoto, onError, onBusy, disabled, takenFor }: PhotoPickerProps, variant: PhotoVariant) {
  const [isBusy, setBusy] = useState(false);
  const [asset, setAsset] = useState<PhotoCropAsset>();
  const isShown = useShown();
  // A ref, since it takes effect at once: a second press before the next drawing would still see
  // the old state.
  const isPicking = useRef(false);
  const answer = useRef<(part: PhotoCropRect | null) => void>(undefined);

  // Clearing the answer afterwards keeps the unmount below from answering a second time.
  const settle = useSteadyHandler((part: PhotoCropRect | null) => {
    setAsset(undefined);
    answer.current?.(part);
    answer.current = undefined;
  });
  // If the picker goes away with the editor open, the waiting pick ends as given up instead of
  // hanging.
  useEffect(() => () => answer.current?.(null), []);
  const tell = useSteadyHandler((isNowBusy: boolean) => {
    setBusy(isNowBusy);
    onBusy?.(isNowBusy);
  });
  const give = useSteadyHandler((photo: string) => onPhoto(photo));
  const fail = useSteadyHandler((text: string) => onError(text));

  const pick = useSteadyHandler(async (take: PhotoOrder['take']) => {
    if (isPicking.current || disabled) return;
    isPicking.current = true;
    // Whoever has cut their photo may go on: it's no longer a question.
    let isCut = false;
    tell(true);
    fail('');
    try {
      const photo = await pickPhoto({
        variant,
        take,
        // Before the cut, a picker that is no longer shown ends the wish for a photo; after it,
        // the work goes on and `onPhoto` is still called.
        isWanted: () => isCut || isShown.current,
        crop: shown =>
          new Promise(resolve => {
            answer.current = part => {
              isCut = part !== null;
              resolve(part);
            };
            setAsset(shown);
          }),
      });
      // Giving up brings no photo and counts as no error; the caller hears nothing but the end of
      // being busy.
      if (photo) give(photo);
    } catch (failure) {
      if (isShown.current) fail(t(failureText(failure, 'Не удалось добавить фото.')));
    } finally {
      // Released on success, failure and giving up alike, or no further pick could begin.
      isPicking.current = false;
      if (isShown.current) tell(false);
    }
  });
  // Looks for photos taken for this purpose before the picker was mounted and sends them through
  // the same cutting. A failed lookup stays silent, since nobody pressed anything; `pick` reports
  // its own failures.
  useEffect(() => {
    if (takenFor === undefined) return;
    const takeUp = async () => {
      const photos = await takenMeanwhile(takenFor);
      if (photos.length) await pick(async () => photos);
    };
    takeUp().catch(() => {});
  }, [takenFor, pick]);
  // Without `takenFor` no `take` is passed, and `pickPhoto` gets the photo its own way.
  return { isBusy, asset, pick: () => void pick(takenFor === undefined ? undefined : () => takeFor(takenFor)), settle };
}

const styles = StyleSheet.create({
  face: { justifyContent: 'center', minHeight: uiSize(44) },
  lowFace: { minHeight: uiSize(38) },
  faded: { opacity: 0.5 },
  link: { fontSize: uiSize(15), textDecorationLine: 'underline' },
});
