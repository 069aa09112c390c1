/*
 * Shows the draft of a support letter before it is sent: a line naming the recipient, then two
 * tabs that switch between the cover and the contents. The draft, the name lookup and the busy
 * flags come from the screen object handed in, and the chosen tab is the one piece of state kept
 * here. SupportMailbox mounts this page while the mailbox is on 'preview', so going back to edit
 * and returning starts at the cover again.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../../look/appearance';
import { EnvelopeContentPaper } from '../../look/content-paper';
import { PAGE_MARGIN, useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { SupportCoverScene } from '../../look/support/cover-scene';
import { bookFace } from '../../looks/support-look';
import { renderEnvelopeContents } from '../../together/contents';
import { MailboxDraftAttachment } from '../draft-attachment';
import type { SupportScreen } from './use-support-screen';

/**
 * The Russian texts are keys for t, which is called while a tab is drawn and not when the module
 * loads. The property names double as the tab state and as the endings of the test ids.
 */
const tabs = { cover: 'Обложка', inside: 'Внутри' } as const;

/** The letter as the other one will find it. */
export function SupportPreviewPage({ screen }: { screen: SupportScreen }) {
  const { mailbox, nameOf } = screen;
  // An empty peer means nobody has been chosen yet. The heading then asks for a recipient, and
  // nameOf is not called.
  const { peer } = mailbox.draft;
  const { id, palette } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // A further tab needs an entry in tabs, a place in the array below that sets the order, and a
  // branch of its own: whatever is not 'cover' falls through to Inside.
  const [tab, setTab] = useState<keyof typeof tabs>('cover');
  return (
    <View testID="support-preview" style={styles.page}>
      <SectionText matchIos style={[styles.recipient, { color: palette.ink, fontSize: s(20), lineHeight: s(26) }]}>
        {peer ? t('Получатель: {0}', [nameOf(peer)]) : t('Выберите близкого человека')}
      </SectionText>
      <View accessibilityRole="tablist" style={styles.tabs}>
        {(['cover', 'inside'] as const).map(each => {
          const isChosen = each === tab;
          return (
            <Pressable
              key={each}
              testID={`support-preview-${each}`}
              accessibilityRole="tab"
              aria-selected={isChosen}
              onPress={() => setTab(each)}
              style={[styles.tab, { backgroundColor: isChosen ? palette.accent : palette.soft }]}
            >
              <SectionText matchIos style={[styles.label, { color: isChosen ? palette.onAccent : palette.ink }]}>
                {t(tabs[each])}
              </SectionText>
            </Pressable>
          );
        })}
      </View>
      {tab === 'cover' ? (
        <View style={styles.cover}>
          <SupportCoverScene id={id} title={mailbox.draft.title} />
        </View>
      ) : (
        <Inside screen={screen} />
      )}
    </View>
  );
}

/**
 * The contents as they lie on the paper, mounted while the second tab is chosen. The title and
 * text go in as plain draft values, and renderEnvelopeContents gets the assets, the text and a
 * function that draws one attachment. An empty text is passed on as the empty string, not as an
 * empty text element.
 */
function Inside({ screen: { mailbox } }: { screen: SupportScreen }) {
  const { id, palette, stationery } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // Attachments are disabled while the mailbox is busy or a recording is pending, though they stay
  // visible.
  const { draft, read, busy, recordingPending } = mailbox;
  // These come from the stationery and not from the palette. Below, muted is spread after the
  // palette, so attachments get the paper's muted colour; the other order would put the palette's
  // back.
  const { ink, muted } = stationery;
  const words = { fontFamily: bookFace, color: ink } as const;
  return (
    <EnvelopeContentPaper lookId={id} style={styles.paper}>
      <SectionText matchIos style={[words, styles.title, { fontSize: s(29), lineHeight: s(36) }]}>
        {draft.title}
      </SectionText>
      {renderEnvelopeContents(
        draft.assets,
        draft.text && (
          <SectionText matchIos selectable style={[words, { fontSize: s(20), lineHeight: s(26) }]}>
            {draft.text}
          </SectionText>
        ),
        asset => (
          <MailboxDraftAttachment
            key={asset.id}
            asset={asset}
            palette={{ ...palette, muted }}
            read={read}
            disabled={busy || recordingPending}
          />
        ),
      )}
    </EnvelopeContentPaper>
  );
}

/**
 * The negative margin widens the cover by PAGE_MARGIN on both sides, past the edges the other
 * parts keep to. Both tabs have flex 1, so they share the row equally whatever the length of their
 * labels.
 */
const styles = StyleSheet.create({
  page: { gap: 14, paddingTop: 8 },
  recipient: { fontWeight: '600', textAlign: 'center' },
  tabs: { flexDirection: 'row', gap: 8 },
  tab: { flex: 1, minHeight: 44, alignItems: 'center', justifyContent: 'center', borderRadius: 12 },
  label: { fontSize: 17, lineHeight: 23, fontWeight: '600' },
  cover: { marginHorizontal: -PAGE_MARGIN },
  paper: { gap: 16, padding: 16, borderRadius: 12 },
  title: { fontWeight: '700', textAlign: 'center' },
});
