/*
 * Lists one photo's questions in a sheet, each with its author, text and responses, under the
 * photo itself. The thread comes in ready-made and the sheet changes nothing in it: forwarding,
 * starting anew and closing go out through callbacks. An effect reports the thread's entries after
 * the first render and whenever another thread object is passed.
 */
import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import { photoPointThreadEntries, photoPointThreadTopic } from '@/model/activities/photo-point/presentation';
import { type PhotoPointThread, photoPointKey } from '@/model/activities/photo-point/thread-record';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointStyle } from './look/appearance';
import { PhotoPointAction, PhotoPointSurface } from './look/surface';
import { Photo } from './photo';

export type PhotoPointSheetProps = {
  chat: OpenChat;
  /**
   * Compared by identity: a new object means news and reports the entries again. A thread changed
   * in place would go unreported, while a new onReadEntries callback alone doesn't cause a report.
   */
  thread: PhotoPointThread;
  /** The key of the question to open at. */
  initialQuestion?: string | undefined;
  /**
   * Called during rendering for each question and each response, so it should be quick and have no
   * side effects.
   */
  authorName: (publicKey: string) => string;
  /** Told which entries the user has before their eyes. */
  onReadEntries: (entries: readonly ToolEntry[]) => void;
  /**
   * Receives the thread's root entry, the one that carries the photo, and none of the questions or
   * responses.
   */
  onForwardPhoto: (entry: ToolEntry) => void;
  /** Begins a new photo; nothing where the user may not. */
  onNew?: (() => void) | undefined;
  onClose: () => void;
};

/** What people ask and answer about one photo. */
export function PhotoPointSheet(props: PhotoPointSheetProps) {
  const { chat, thread, authorName, onReadEntries, onForwardPhoto, onNew, onClose } = props;
  // Nothing is done with the result. The call is there for the t() texts below, which aren't told
  // the language, and like any hook it has to run on every render.
  useLanguage();
  // biome-ignore lint/correctness/useExhaustiveDependencies: told with everything that comes in
  useEffect(() => onReadEntries(photoPointThreadEntries(thread)), [thread]);
  const { ink, muted, paper, line } = usePhotoPointStyle();
  // The fallback title is a fixed phrase, unlike on the card, where the first question's text
  // takes that part; here the questions can be read right below.
  return (
    <PhotoPointSurface title={photoPointThreadTopic(thread, t('Покажи где'))} onClose={onClose}>
      <Photo chat={chat} message={thread.root.message} style={styles.photo} />
      {thread.questions.map(({ entry, number, responses }) => (
        <View key={photoPointKey(entry)} style={[styles.question, { backgroundColor: paper, borderColor: line }]}>
          <SectionText style={{ color: muted }}>{`№${number} · ${authorName(entry.author)}`}</SectionText>
          <SectionText style={{ color: ink }}>{photoPointEntryQuestion(entry).text}</SectionText>
          {responses.map(response => (
            <SectionText key={photoPointKey(response.entry)} style={{ color: ink }}>
              {`${authorName(response.entry.author)}: ${response.entry.message.text}`}
            </SectionText>
          ))}
        </View>
      ))}
      <PhotoPointAction label={t('Переслать только фото')} run={() => onForwardPhoto(thread.root)} />
      {onNew && <PhotoPointAction label={t('Новое фото')} run={onNew} />}
    </PhotoPointSurface>
  );
}

/**
 * The photo's box has a fixed 4:3 shape, so its height follows from the width of the sheet and the
 * questions below don't depend on the picture's own ratio.
 */
const styles = StyleSheet.create({
  photo: { aspectRatio: 4 / 3, borderRadius: uiSize(12) },
  question: { gap: uiSize(5), padding: uiSize(12), borderWidth: 1, borderRadius: uiSize(12) },
});
