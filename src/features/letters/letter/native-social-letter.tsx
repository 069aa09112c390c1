/*
 * Shows a letter of support either as a closed cover or as a page to read. NativeSocialLetter
 * loads the media and decides between the two: the sender reads at once, the recipient only after
 * openSupportLetter has succeeded. ReadableLetter gets the media already loaded, draws words and
 * attachments, and keeps which picture or film is being viewed at full size.
 */
import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { openSupportLetter } from '@/chat/letters/open-support-letter';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../look/appearance';
import { EnvelopeContentPaper } from '../look/content-paper';
import { SupportMailboxButton } from '../look/mailbox-button';
import { PAGE_MARGIN, useSupportMailboxMetrics } from '../look/mailbox-sizes';
import {
  SupportLetterCover,
  SupportOpenedHeading,
  SupportReadFoot,
  SupportRecipientStatus,
} from '../look/support/letter-parts';
import { renderEnvelopeContents } from '../together/contents';
import { PaperNote } from '../together/paper-note';
import { useLetterMedia } from '../together/use-letter-media';
import { SupportLetterMedium } from './support-letter-medium';
import { SupportMediaViewer } from './support-media-viewer';
import { useOpening } from './use-opening';

type NativeSocialLetterProps = {
  /** One that helps later. Give the view its reference as a key. */
  letter: SocialLetter;
  /** What the other one is called. */
  name: string;
  /** Back to all letters. */
  onBack: () => void;
  /** What can be done with a letter that can be read: drawn at its end. */
  actions?: ReactNode;
};

/** A letter that its recipient opens alone. Its sender reads it at any time. */
export function NativeSocialLetter({ letter, name, onBack, actions }: NativeSocialLetterProps) {
  const messenger = useMessengerSource();
  const online = useSocialRuntime(({ online }) => online);
  // Loaded here and not in ReadableLetter, so that attachments are fetched while the cover is
  // still closed, and the change from cover to page goes on with the same state.
  const media = useLetterMedia(letter);
  const { isBusy, run } = useTask();
  const [notice, say] = useNotice();
  const [isOpenedHere, setOpenedHere] = useState(false);
  // Either sign is enough: the stored letter may already have its time of opening, or this view
  // has just opened it and the letter it was given doesn't say so yet.
  const isOpened = letter.openedAt !== undefined || isOpenedHere;
  // Has to stay above the return below: React needs the same hooks in the same order at every
  // render, whether the letter is closed or open.
  useOpening(isOpened);

  if (letter.from === 'me' || isOpened) {
    return <ReadableLetter {...{ letter, name, onBack, actions, media }} />;
  }
  const open = () =>
    run(async () => {
      await openSupportLetter(messenger.current().hub!, letter);
      // Reached only when the request has succeeded. If it throws, the letter stays closed and the
      // notice on the cover tells why, so the recipient can try again.
      setOpenedHere(true);
    }, say);
  // The button is off while the letter opens or its media load, and also without a connection,
  // unless the media have failed: then the cover gets retry as well. An error of the media goes
  // before the notice of a failed opening, as only one is shown.
  return (
    <SupportLetterCover
      title={letter.title}
      name={name}
      online={online}
      opening={isBusy}
      loading={media.isLoading}
      disabled={isBusy || media.isLoading || (!online && !media.error)}
      error={visibleError(media.error || (notice?.text ?? ''))}
      retry={media.error ? media.retry : undefined}
      onOpen={() => void open()}
      onBack={onBack}
    />
  );
}

type ReadableLetterProps = NativeSocialLetterProps & { media: ReturnType<typeof useLetterMedia> };

function ReadableLetter({ letter, name, onBack, actions, media }: ReadableLetterProps) {
  const { id, palette, stationery } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // The picture or film shown over the page; undefined closes the viewer.
  const [viewed, setViewed] = useState<OpenMedium>();
  const { text, from, recipientOpenedAt } = letter;
  const small = [styles.small, { color: palette.muted }];
  const button = { palette, lookId: id, treatment: 'read' } as const;
  // Words don't wait for attachments: until the items are there an empty list is drawn with the
  // text, and a note below tells of loading or of an error. An empty text gives false, so no blank
  // paragraph is drawn. Only the sender sees whether the recipient has opened the letter.
  return (
    <View testID="support-letter" style={styles.page}>
      <View style={styles.sheet}>
        <SupportOpenedHeading title={letter.title} />
        <EnvelopeContentPaper lookId={id} style={{ gap: s(14), padding: s(PAGE_MARGIN) }}>
          {renderEnvelopeContents(
            media.items ?? [],
            text !== '' && (
              <SectionText
                matchIos
                selectable
                style={[styles.words, { color: stationery.ink, fontSize: s(20), lineHeight: s(30) }]}
              >
                {text}
              </SectionText>
            ),
            item => (
              <SupportLetterMedium item={item} onView={() => setViewed(item)} />
            ),
          )}
          {media.isLoading && <PaperNote>{t('Получаем вложения…')}</PaperNote>}
          {media.error !== '' && <PaperNote alert>{t(visibleError(media.error))}</PaperNote>}
        </EnvelopeContentPaper>
        <SupportReadFoot />
      </View>
      {media.error !== '' && (
        <SupportMailboxButton {...button} secondary label={t('Попробовать снова')} onPress={media.retry} />
      )}
      <SectionText matchIos style={small}>
        {`${t('Этот момент останется здесь.')}\n${t('Можно вернуться и перечитать.')}`}
      </SectionText>
      {from === 'me' && <SupportRecipientStatus opened={recipientOpenedAt !== undefined} style={small} />}
      <SupportMailboxButton {...button} secondary label={t('Вернуться к конвертам')} onPress={onBack} />
      {actions}
      {viewed && (
        <SupportMediaViewer
          item={viewed}
          author={from === 'me' ? t('Вы') : name}
          time={letter.time}
          onClose={() => setViewed(undefined)}
        />
      )}
    </View>
  );
}

/**
 * The negative margin of the sheet makes it wider than the page by PAGE_MARGIN on both sides. The
 * paper inside adds a scaled PAGE_MARGIN of padding, so the words don't touch the edge.
 */
const styles = StyleSheet.create({
  page: { gap: 12, paddingBottom: 24 },
  sheet: { marginHorizontal: -PAGE_MARGIN },
  words: { fontFamily: 'serif' },
  small: { fontSize: 12, lineHeight: 18, textAlign: 'center' },
});
