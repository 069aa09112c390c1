import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { openContactStories, useStatusOf } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { memo } from '../../theme/look';
import { hintProps } from '../controls/hint-props';
import { useSteadyHandler } from '../hooks/steady-handler';
import { coverChatWithMedia } from '../windows/chat-cover';
import { AvatarMenu } from './avatar-menu';
import { AvatarPicture, photoLabel } from './avatar-picture';
import { AvatarPhotoPreview } from './avatar-preview';
import { useCancelBackgroundHold } from './background-hold';
import { contactPictures } from './contact-pictures';
import { avatarTapGesture } from './tap-gesture';

const LONG_PRESS_MS = 500;

export type AvatarProps = {
  name: string;
  /** As the address of an image, often a data URI. */
  photo?: string;
  large?: boolean;
  /** The diameter in units of the screen, where neither standard size fits. */
  size?: number;
  /** The contact's public key. It makes the avatar react to touch. */
  peer?: string;
  /** Takes the user's own new photo, or an empty text to remove it. It makes the avatar react to touch. */
  onPhotoChange?: (photo: string) => void | Promise<void>;
  /** What a tap does; without it a tap opens the menu, as a long press always does. */
  onPress?: () => void;
  label?: string;
  /** Read out as a picture rather than as a button. */
  longPressOnly?: boolean;
  outlineColor?: string;
  /** The photo that the contact publishes, for the menu. */
  profilePhoto?: string;
  allowPhotoChange?: boolean;
  /** A double tap shows the photo large. */
  doubleTapPreview?: boolean;
};

/** A person's round picture. */
export function Avatar({ onPhotoChange, onPress, ...person }: AvatarProps) {
  const changePhoto = useSteadyHandler((photo: string) => onPhotoChange?.(photo));
  const press = useSteadyHandler(() => onPress?.());
  if (person.peer === undefined && !onPhotoChange) {
    const { name, photo, large, size, outlineColor } = person;
    return <AvatarPicture name={name} photo={photo} large={large} size={size} outlineColor={outlineColor} />;
  }
  // Another contact starts afresh: a photo just chosen and an open menu belong to the one before.
  return (
    <TouchableAvatar
      key={person.peer}
      {...person}
      onPhotoChange={onPhotoChange && changePhoto}
      onPress={onPress && press}
    />
  );
}

type AvatarWindow = { kind: 'menu' | 'preview'; isOpen: boolean };

const TouchableAvatar = memo(function TouchableAvatar(props: AvatarProps) {
  const { name, photo, peer, onPhotoChange, onPress, label, longPressOnly = false, doubleTapPreview = false } = props;
  const status = useStatusOf(peer);
  const cancelBackgroundHold = useCancelBackgroundHold();
  const [window, setWindow] = useState<AvatarWindow>();
  const [seenPhoto, setSeenPhoto] = useState(photo);
  const [chosenPhoto, setChosenPhoto] = useState<string>();
  const owner = useRef<string>(undefined);
  const isLongPress = useRef(false);
  const isMounted = useRef(false);
  if (seenPhoto !== photo) {
    setSeenPhoto(photo);
    setChosenPhoto(undefined);
  }

  const openMenu = useSteadyHandler(async () => {
    taps.cancel();
    const pictures = contactPictures();
    if (!pictures) return;
    if (!onPhotoChange) {
      try {
        owner.current = (await pictures.getIdentity()).publicKey;
      } catch {
        // Signed out meanwhile: there is nothing left to change.
        return;
      }
    }
    if (isMounted.current) setWindow({ kind: 'menu', isOpen: true });
  });
  const act = useSteadyHandler(() => (onPress ? onPress() : void openMenu()));
  const [taps] = useState(() =>
    avatarTapGesture(act, () => setWindow({ kind: 'preview', isOpen: true }), setTimeout, clearTimeout),
  );
  const close = useSteadyHandler(() => setWindow(known => known && { ...known, isOpen: false }));
  const openStories = () => {
    if (peer === undefined) return;
    close();
    openContactStories(peer);
  };
  const applyPhoto = async (next: string) => {
    if (onPhotoChange) {
      await onPhotoChange(next);
      setChosenPhoto(undefined);
    } else if (peer !== undefined) {
      setChosenPhoto(await contactPictures()?.changeContactPhoto(peer, next, owner.current));
    }
  };

  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was tapped under the other rule is over
  useEffect(
    () => () => {
      taps.cancel();
      setWindow(known => (known?.kind === 'preview' ? undefined : known));
    },
    [taps, doubleTapPreview],
  );
  const isCovering = !!window?.isOpen;
  useLayoutEffect(() => (isCovering ? coverChatWithMedia() : undefined), [isCovering]);

  const hold = (event: { stopPropagation(): void }) => {
    event.stopPropagation();
    isLongPress.current = true;
    void openMenu();
  };
  const press = (event: { stopPropagation(): void }) => {
    if (isLongPress.current) return;
    event.stopPropagation();
    if (doubleTapPreview) taps.tap();
    else act();
  };
  // In a browser the second button of a mouse and the keyboard's menu key do what a long press does.
  const contextMenu = {
    onContextMenu(event: { preventDefault(): void; stopPropagation(): void }) {
      event.preventDefault();
      hold(event);
    },
  };
  const shownPhoto = chosenPhoto ?? photo;
  const person = { name, photo: shownPhoto, peer, onStories: openStories, onClose: close };
  const frame = { visible: isCovering, onDismiss: () => setWindow(known => (known?.isOpen ? known : undefined)) };
  return (
    <>
      <Pressable
        {...contextMenu}
        accessibilityRole={longPressOnly ? 'image' : 'button'}
        accessibilityLabel={label ?? photoLabel(name)}
        {...hintProps(status === 'unseen' ? t('Новый статус') : undefined)}
        delayLongPress={LONG_PRESS_MS}
        onPressIn={() => {
          cancelBackgroundHold();
          isLongPress.current = false;
        }}
        onLongPress={hold}
        onPress={press}
        style={styles.avatar}
      >
        <AvatarPicture
          name={name}
          photo={shownPhoto}
          large={props.large}
          size={props.size}
          outlineColor={props.outlineColor}
        />
      </Pressable>
      {window?.kind === 'menu' && (
        <AvatarMenu
          {...person}
          {...frame}
          profilePhoto={props.profilePhoto}
          allowPhotoChange={props.allowPhotoChange ?? true}
          applyPhoto={applyPhoto}
        />
      )}
      {window?.kind === 'preview' && <AvatarPhotoPreview {...person} {...frame} />}
    </>
  );
});

// The touch area is the picture's, however wide the container.
const styles = StyleSheet.create({ avatar: { alignSelf: 'center', flexShrink: 0 } });
