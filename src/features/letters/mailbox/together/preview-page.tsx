/*
 * Shows the current draft in two tabs, its cover and its contents, before it is sent. Both tabs
 * read the same mailbox draft, so the page holds no copy of it and keeps only the chosen tab. The
 * cover needs just the title; the inside adds the person, the text and the media, drawn on the
 * paper of the 'together' look. Sending and editing are not done here, as the page has no buttons
 * for them.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../../look/appearance';
import { EnvelopeContentPaper } from '../../look/content-paper';
import { JointPreviewCover } from '../../look/joint/preview-cover';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { renderEnvelopeContents } from '../../together/contents';
import { SupportDraftMedia } from '../draft-media';
import { nameOf } from '../name-of';
import { JointInformation } from './information';
import { JointText } from './joint-text';
import type { JointMailbox } from './use-together-mailbox';

/**
 * The order of the keys is the order of the tabs, and the keys also form the type of the chosen
 * tab and part of the test ids. The labels are Russian source texts that go through t when drawn.
 */
const tabs = { cover: 'Обложка', inside: 'Внутри' } as const;

/** A letter as the other one will find it. */
export function PreviewPage({ joint }: { joint: JointMailbox }) {
  const { id, palette } = useEnvelopeAppearance('together');
  const { contentWidth } = useSupportMailboxMetrics();
  // The choice lives only as long as the page is mounted, so a preview that is opened anew begins
  // with the cover.
  const [tab, setTab] = useState<keyof typeof tabs>('cover');
  const { mailbox } = joint;
  return (
    <View testID="together-preview" style={styles.page}>
      {joint.isInformed && <JointInformation mailbox={mailbox} />}
      <View accessibilityRole="tablist" style={styles.tabs}>
        {(Object.keys(tabs) as (keyof typeof tabs)[]).map(each => {
          // The selected tab is told both by colour and by aria-selected; the accent background
          // needs onAccent for its label, the soft one needs ink.
          const isActive = each === tab;
          return (
            <Pressable
              key={each}
              testID={`together-preview-${each}`}
              accessibilityRole="tab"
              aria-selected={isActive}
              onPress={() => setTab(each)}
              style={[styles.tab, { backgroundColor: isActive ? palette.accent : palette.soft }]}
            >
              <SectionText matchIos style={[styles.label, { color: isActive ? palette.onAccent : palette.ink }]}>
                {t(tabs[each])}
              </SectionText>
            </Pressable>
          );
        })}
      </View>
      {tab === 'cover' ? (
        <JointPreviewCover lookId={id} title={mailbox.draft.title} width={contentWidth} />
      ) : (
        <Inside joint={joint} />
      )}
      <JointText centred style={[styles.note, { color: palette.ink, backgroundColor: palette.soft }]}>
        {t('Откроется, когда оба будут готовы')}
      </JointText>
    </View>
  );
}

/**
 * Title, text and media are optional in what is drawn: an empty text is passed on as false, so no
 * blank paragraph appears among the contents. Each asset is read through mailbox.read.
 */
function Inside({ joint: { mailbox } }: { joint: JointMailbox }) {
  // The film value changes two things: the title is left out of the inside, and media get corners
  // of 2 instead of 10.
  const { id, display, stationery, film, seal } = useEnvelopeAppearance('together');
  const { peer, title, text, assets } = mailbox.draft;
  // The hook runs even before a recipient is chosen, as hooks must be called on each render.
  // Without a peer, the row below asks for a person instead of showing the name.
  const contact = useContact(peer);
  const name = nameOf(contact);
  // Words on the paper take the stationery's ink, while the tabs and the note outside it use the
  // palette.
  const ink = { color: stationery.ink };
  return (
    <EnvelopeContentPaper lookId={id} style={styles.paper}>
      <View style={styles.person}>
        <AvatarPicture name={name} photo={contact?.photo || contact?.profilePhoto} size={38} />
        <SectionText matchIos style={[styles.words, styles.fill, ink]}>
          {peer ? t('Получатель: {0}', [name]) : t('Выберите близкого человека')}
        </SectionText>
      </View>
      {!film && (
        <SectionText matchIos style={[styles.title, ink, display && { fontFamily: display }]}>
          {title}
        </SectionText>
      )}
      {renderEnvelopeContents(
        assets,
        text !== '' && (
          <SectionText matchIos selectable style={[styles.words, ink]}>
            {text}
          </SectionText>
        ),
        asset => (
          <View style={[styles.medium, { borderRadius: film ? 2 : 10 }]}>
            <SupportDraftMedia asset={asset} read={mailbox.read} />
          </View>
        ),
      )}
      {seal}
    </EnvelopeContentPaper>
  );
}

/**
 * The hidden overflow on a medium cuts its picture to the rounded corners that are set where it is
 * drawn.
 */
const styles = StyleSheet.create({
  page: { gap: 14, paddingVertical: 14 },
  tabs: { flexDirection: 'row', gap: 8 },
  tab: { flex: 1, minHeight: 44, alignItems: 'center', justifyContent: 'center', borderRadius: 12 },
  label: { fontSize: 16, lineHeight: 21, fontWeight: '600' },
  note: { padding: 10, borderRadius: 12, fontSize: 15, lineHeight: 21, overflow: 'hidden' },
  paper: { gap: 14, padding: 16, borderRadius: 12 },
  person: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  fill: { flex: 1 },
  title: { fontSize: 26, lineHeight: 31, fontWeight: '700' },
  words: { fontSize: 18, lineHeight: 26 },
  medium: { overflow: 'hidden' },
});
