/*
 * Draws the bar of segments, the author and the buttons above a status. Everything about the
 * playback comes in through props, and each button only calls back, so the viewer stays the one
 * place where hold, sound and position change. The name and the photo are read from the contact
 * or, for "me", from the user's own account.
 */
import { Animated, StyleSheet, View } from 'react-native';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { useContact, useOwnPhoto, useOwnSettings } from '@/model/contacts/use-account';
import { stepKeys } from '@/screens/media/playback/step-keys';
import type { IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { onPicture } from './white-text';

type ViewerHeadProps = {
  /** The key of the author; "me" for the own ones. */
  author: string;
  count: number;
  /**
   * Counted from 0; the slider adds 1 for screen readers, so index 2 of 5 is read as "3 / 5".
   */
  index: number;
  /**
   * Undefined when there is nothing to show: the time then gives way to a hint for the author and
   * to nothing for others.
   */
  entry: ServerStoryEntry | undefined;
  /** From 0 to 1, of the one on screen. */
  progress: Animated.Value;
  /** To the one after it, or before it, without a finger. */
  onStep: (direction: 1 | -1) => void;
  /**
   * Only the lasting hold. A finger resting on the status pauses it without changing this button.
   */
  isHeld: boolean;
  onHold: () => void;
  isMuted: boolean;
  onMute: () => void;
  onAdd: () => void;
  onClose: () => void;
};

/** Whose statuses they are, how many, and how far they were seen. */
export function ViewerHead({ author, count, index, entry, progress, ...props }: ViewerHeadProps) {
  // Called for "me" too, because hooks can't be conditional; the result is ignored then.
  const contact = useContact(author);
  const ownPhoto = useOwnPhoto();
  const ownName = useOwnSettings().value?.displayName;
  const isOwn = author === 'me';
  // The general word stands in while neither the settings nor the contact give a name.
  const name = (isOwn ? ownName : contact?.name) ?? t('Контакт');
  const title = isOwn ? t('Мои истории') : name;
  // Segments before the index are full, the one at the index is scaled by progress, and later ones
  // stay empty. With index 1 of 3 and progress 0.4 that is full, 40 percent, empty. Scaling the
  // width needs no new render, as the animated value drives it.
  return (
    <>
      <View
        role="slider"
        aria-label={title}
        aria-valuemin={1}
        aria-valuemax={count}
        aria-valuenow={index + 1}
        aria-valuetext={`${index + 1} / ${count}`}
        {...stepKeys(props.onStep)}
        style={styles.track}
      >
        {Array.from({ length: count }, (_, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a place in the row is all that they are
          <View key={place} style={styles.segment}>
            {place <= index && (
              <Animated.View style={[styles.seen, place === index && { transform: [{ scaleX: progress }] }]} />
            )}
          </View>
        ))}
      </View>
      <View style={onPicture.row}>
        <Avatar
          name={name}
          photo={isOwn ? ownPhoto : contact?.photo || contact?.profilePhoto}
          size={uiSize(34)}
          outlineColor="#ffffff"
        />
        <View style={styles.words}>
          <SectionText accessibilityRole="header" numberOfLines={1} style={[onPicture.text, styles.name]}>
            {title}
          </SectionText>
          <SectionText style={onPicture.small}>
            {entry ? clockText(entry.story.createdAt) : isOwn && t('Доступно контактам 24 часа')}
          </SectionText>
        </View>
        <HeadButton
          icon={props.isHeld ? 'play' : 'pause'}
          label={t(props.isHeld ? 'Продолжить' : 'Пауза')}
          onPress={props.onHold}
        />
        {entry?.attachment.kind === 'video' && (
          <HeadButton
            icon={props.isMuted ? 'speakerOff' : 'speaker'}
            label={t(props.isMuted ? 'Включить звук' : 'Выключить звук')}
            onPress={props.onMute}
          />
        )}
        {isOwn && <HeadButton icon="checkPlus" label={t('Добавить историю')} onPress={props.onAdd} />}
        <HeadButton icon="close" label={t('Закрыть просмотр')} onPress={props.onClose} />
      </View>
    </>
  );
}

/**
 * Size, colour and style come after the spread, so they are the same for every button of the
 * header.
 */
const HeadButton = (button: { icon: IconName; label: string; onPress: () => void }) => (
  <IconButton {...button} size={22} color="#ffffff" style={styles.button} />
);

/**
 * Made once for the module, not at each render; it writes the hour and minute without a date.
 */
const clockText = dateWriter({ hour: '2-digit', minute: '2-digit' });

/**
 * The filled part grows from its left edge because of transformOrigin; scaling would otherwise
 * spread it from the middle.
 */
const styles = StyleSheet.create({
  track: { flexDirection: 'row', gap: uiSize(3), paddingBottom: uiSize(8) },
  segment: { flex: 1, height: uiSize(3), borderRadius: uiSize(2), overflow: 'hidden', backgroundColor: '#ffffff59' },
  seen: { ...StyleSheet.absoluteFill, backgroundColor: '#ffffff', transformOrigin: 'left' },
  words: { flex: 1 },
  name: { fontWeight: '600' },
  button: { width: uiSize(40) },
});
