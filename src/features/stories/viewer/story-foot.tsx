/*
 * Draws the lower part of a status: its caption and, for the author, the viewers beside a trash
 * and a close button. Deletion takes two steps: the trash button calls onAsk(true), the parent
 * answers through isAsking, and a question replaces the buttons until it is confirmed or
 * cancelled. The components hold no state of their own, so what they draw follows from the props.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PendingStories } from '../pending-stories';
import { StoryViews } from './engagement';
import { PillButton } from './pill-button';
import { onPicture } from './white-text';

export function StoryCaption({ text }: { text: string | undefined }) {
  // An empty caption counts as none, so no empty scroll area takes room above the controls.
  if (!text) return null;
  return (
    <ScrollView style={styles.caption}>
      <SectionText style={[onPicture.text, onPicture.centred]}>{text}</SectionText>
    </ScrollView>
  );
}

type OwnStoryFootProps = {
  hub: Messenger;
  entry: ServerStoryEntry;
  onListOpen: (isOpen: boolean) => void;
  /** Whether the user is asked if the status is to go. */
  isAsking: boolean;
  /**
   * Gets true from the trash button and false from the cancel button; the question appears only if
   * the parent passes the value back as isAsking.
   */
  onAsk: (isAsking: boolean) => void;
  onDelete: () => void;
  onClose: () => void;
};

/** Below an own status: who has seen it, its deletion, and those that are still being saved. */
export function OwnStoryFoot({ hub, entry, onListOpen, isAsking, onAsk, onDelete, onClose }: OwnStoryFootProps) {
  return (
    <>
      <SectionText style={[onPicture.small, onPicture.centred]}>{t('Доступно контактам 24 часа')}</SectionText>
      <StoryViews hub={hub} entry={entry} onOpen={onListOpen}>
        {!isAsking && (
          <>
            <IconButton
              icon="trash"
              size={22}
              color="#ffffff"
              label={t('Удалить историю')}
              onPress={() => onAsk(true)}
            />
            <PillButton label={t('Закрыть')} onPress={onClose} />
          </>
        )}
      </StoryViews>
      {isAsking && (
        <View role="alert" style={styles.question}>
          <SectionText style={onPicture.text}>{t('Удалить эту историю?')}</SectionText>
          <View style={onPicture.row}>
            <PillButton label={t('Отмена')} onPress={() => onAsk(false)} />
            <PillButton label={t('Удалить')} color="#ff8f9a" onPress={onDelete} />
          </View>
        </View>
      )}
      <PendingStories hub={hub} />
    </>
  );
}

/**
 * A caption is as tall as its text up to uiSize(100) and scrolls beyond that.
 */
const styles = StyleSheet.create({
  caption: { flexGrow: 0, maxHeight: uiSize(100) },
  question: { alignItems: 'center', gap: uiSize(10) },
});
