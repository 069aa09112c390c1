/*
 * Puts the support mailbox together: useSupportScreen makes the shared screen object, and this
 * component hands it to the header, the footer and the page that is open. The value of page
 * decides what is mounted, while panel opens the draft details or the draft menu over it. Leaving
 * goes through the screen's back function, whether it is asked for by the shell, the header, the
 * draft menu or a lost letter.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { SupportReadActions } from '../../actions/read-actions';
import type { MailboxProps } from '../../hub/mailboxes';
import { NativeSocialLetter } from '../../letter/native-social-letter';
import { useEnvelopeAppearance } from '../../look/appearance';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { MailboxDraftMenu } from '../draft-menu';
import { GoneLetter } from '../gone-letter';
import { MailboxMessages } from '../mailbox-messages';
import { SupportMailboxShell } from '../shells';
import { SupportComposePage } from './compose-page';
import { SupportListPage } from './list-page';
import { SupportPreviewPage } from './preview-page';
import { SupportFooter } from './support-footer';
import { SupportHeader } from './support-header';
import { type SupportScreen, useSupportScreen } from './use-support-screen';

/** Letters that somebody close opens when they need them, and where they are written. */
export function SupportMailbox(props: MailboxProps) {
  const screen = useSupportScreen(props);
  const { mailbox, letter, panel, back } = screen;
  const { page, busy, saved } = mailbox;
  const { dark, palette, darkPage } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // True for a received letter that has not been opened. One's own letter does not count even if
  // the other person hasn't opened it, and neither does a letter that can't be found.
  const isClosed = page === 'letter' && letter?.from === 'peer' && letter.openedAt === undefined;
  // The dark surroundings of a closed letter change the shell's ground and the colour of the
  // messages together, so the messages stay readable. Undefined leaves both to the normal look.
  const around = isClosed ? darkPage : undefined;
  const secondary = { color: palette.muted, fontSize: s(14), lineHeight: s(20) };
  // The compose page places the messages among its own parts, which is why the shell's children
  // leave them out there.
  const messages = (
    <MailboxMessages mailbox={mailbox} color={around?.ink ?? palette.muted} dark={dark || around !== undefined} />
  );
  // The details panel is held back on the letter page even if its state is still set. OpenLetter
  // is keyed by the selected letter, so choosing another one mounts it afresh instead of carrying
  // over state. A selected letter that is no longer found gives GoneLetter. Dismissing the draft
  // menu can use back, because back closes an open 'draft' panel before it looks at the page.
  return (
    <SupportMailboxShell
      ground={around?.ground}
      resetKey={page}
      header={page !== 'list' && <SupportHeader screen={screen} />}
      footer={page !== 'letter' && <SupportFooter screen={screen} />}
      onClose={back}
      swipeEnabled={screen.isSwipeable}
      room={page === 'list' && <SupportListPage screen={screen} messages={messages} />}
    >
      {panel === 'details' && page !== 'letter' && (
        <View
          testID="support-draft-details"
          style={[styles.details, { backgroundColor: palette.surface, borderColor: palette.line }]}
        >
          <SectionText matchIos accessibilityLiveRegion="polite" style={secondary}>
            {t(saved ? 'Черновик сохранён на этом устройстве' : 'Сохраняем…')}
          </SectionText>
          <SectionText matchIos style={secondary}>
            {t('До 10 вложений: фото, видео, файлы и голос. Вместе — до 100 МБ, голосовое — до 5 минут.')}
          </SectionText>
        </View>
      )}
      {page === 'compose' && <SupportComposePage screen={screen} messages={messages} />}
      {page === 'preview' && <SupportPreviewPage screen={screen} />}
      {page === 'letter' && letter && <OpenLetter key={mailbox.selected} screen={screen} letter={letter} />}
      {page === 'letter' && !letter && <GoneLetter mode="support" onBack={back} />}
      {page !== 'compose' && messages}
      <MailboxDraftMenu
        mode="support"
        open={page === 'compose' && panel === 'draft'}
        busy={busy}
        palette={palette}
        onDismiss={back}
        onFinish={save => void screen.finish(save)}
      />
    </SupportMailboxShell>
  );
}

/**
 * Joins an open letter with the actions below it. There are two ways out: onBack takes the usual
 * steps, while onHome uses leaveRemoved, which first switches the list to 'peer'.
 */
function OpenLetter({ screen, letter }: { screen: SupportScreen; letter: SocialLetter }) {
  const { mailbox, nameOf, back, leaveRemoved } = screen;
  const name = nameOf(letter.peer);
  // The actions are held as busy until the mailbox has loaded, not just while it works. The
  // promise from copy is dropped here, so nothing in this component waits for it.
  const actions = (
    <SupportReadActions
      letter={letter}
      name={name}
      onHome={leaveRemoved}
      onFavorite={() => mailbox.toggleFavorite(letter, true)}
      onCopy={() => void screen.copy(letter)}
      actionsBusy={mailbox.busy || !mailbox.loaded}
    />
  );
  return <NativeSocialLetter letter={letter} name={name} onBack={back} actions={actions} />;
}

const styles = StyleSheet.create({
  details: { gap: 6, marginTop: 8, padding: 12, borderWidth: 1, borderRadius: 12 },
});
