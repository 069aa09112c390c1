/*
 * Puts the whole mailbox for two together: one hook supplies the state and actions, and the
 * current page decides on content, header, footer and backdrop inside a common shell. The page
 * moves between list, compose, preview and letter through the mailbox, and the parts get the same
 * joint object, so a change made in one is seen by the others. A found letter is handed to the
 * shell as its room, apart from the ordinary page content. The menu that asks about the draft lies
 * beside the shell and opens only while writing.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { useHeld } from '../../../together/frame/activity-host';
import { SupportReadActions } from '../../actions/read-actions';
import type { MailboxProps } from '../../hub/mailboxes';
import { TogetherMailboxLetter } from '../../letter/together-mailbox-letter';
import { useEnvelopeAppearance } from '../../look/appearance';
import { JointBackdrop } from '../../look/joint/backdrop';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { MailboxDraftMenu } from '../draft-menu';
import { GoneLetter } from '../gone-letter';
import { MailboxMessages } from '../mailbox-messages';
import { nameOf } from '../name-of';
import { SelectionFooter } from '../selection-footer';
import { TogetherMailboxShell } from '../shells';
import { ComposePage } from './compose-page';
import { JointHeader } from './joint-header';
import { ListPage } from './list-page';
import { PreviewPage } from './preview-page';
import { type JointMailbox, useTogetherMailbox } from './use-together-mailbox';

/** The mailbox of letters that two people open at the same moment. */
export function TogetherMailbox({ backRef, ...props }: MailboxProps) {
  const joint = useTogetherMailbox(props);
  const { mailbox, selection, list, letter, back } = joint;
  const { page, busy, recorder } = mailbox;
  const { palette, chrome, light, muted, dark, isListDark, darkHeads } = useEnvelopeAppearance('together');
  // The same back handler serves the holder of backRef, the shell's closing and the selection
  // footer, so these ways out follow one order of steps.
  useHeld(backRef, back);

  // The album is the list under the filter 'opened', and it goes without a masthead.
  const hasMasthead = page === 'list' && list.filter !== 'opened';
  // The look lists which heads are dark under three names: 'list' for the list with a masthead,
  // 'letter' for a letter, and 'page' for the rest, which includes the album.
  const hasDarkHeader = darkHeads.includes(hasMasthead ? 'list' : page === 'letter' ? 'letter' : 'page');
  // The messages are made once and placed once: the compose page puts them where it needs them,
  // and the other pages get them below their content.
  const messages = <MailboxMessages mailbox={mailbox} color={isListDark && hasMasthead ? light : muted} dark={dark} />;
  // Functions keep the unused pages from being created, since only the current one is called. The
  // mapped type demands an entry for each page name, so a new page without one fails the type
  // check.
  const pages: { readonly [name in typeof page]: () => ReactNode } = {
    list: () => <ListPage joint={joint} hasMasthead={hasMasthead} />,
    compose: () => <ComposePage joint={joint} messages={messages} />,
    preview: () => <PreviewPage joint={joint} />,
    // This stands under the letter page for a selected letter that can't be found; a letter that
    // is found is drawn through the room below.
    letter: () => <GoneLetter mode="together" onBack={joint.leaveLetter} />,
  };
  // On the list the reset key holds side and filter, such as 'list:me:all', so a change of either
  // counts as a new place just as a change of page does. Swiping is off in the busy states in
  // which back would refuse, and also while the recorder is listening.
  return (
    <>
      <TogetherMailboxShell
        backdrop={<JointBackdrop list={hasMasthead} />}
        resetKey={page === 'list' ? `list:${list.side}:${list.filter}` : page}
        header={<JointHeader joint={joint} hasMasthead={hasMasthead} dark={hasDarkHeader} />}
        footer={page !== 'letter' && <Footer joint={joint} />}
        background={palette.background}
        darkHeader={hasDarkHeader}
        headerColor={hasDarkHeader ? chrome : palette.background}
        onClose={back}
        swipeEnabled={!busy && !recorder.processing && !recorder.listening && !selection.busy}
        room={page === 'letter' && letter && <OpenLetter key={socialLetterRef(letter)} joint={joint} letter={letter} />}
      >
        {pages[page]()}
        {page !== 'compose' && messages}
      </TogetherMailboxShell>
      <MailboxDraftMenu
        mode="together"
        open={page === 'compose' && joint.isLeaving}
        busy={busy}
        palette={palette}
        onDismiss={joint.stay}
        onFinish={save => void joint.finish(save)}
      />
    </>
  );
}

/**
 * The key at the call ties this to one letter, so state inside it isn't carried over to another.
 * Its actions also wait until the mailbox has loaded.
 */
function OpenLetter({ joint, letter }: { joint: JointMailbox; letter: SocialLetter }) {
  const { mailbox, leaveLetter } = joint;
  const name = nameOf(useContact(letter.peer));
  return (
    <TogetherMailboxLetter
      letter={letter}
      name={name}
      onBack={leaveLetter}
      actions={
        <SupportReadActions
          letter={letter}
          name={name}
          onHome={leaveLetter}
          onFavorite={() => mailbox.toggleFavorite(letter, true)}
          onCopy={() => void joint.copy(letter)}
          actionsBusy={mailbox.busy || !mailbox.loaded}
        />
      }
    />
  );
}

/**
 * The buttons follow the page, and selecting replaces the create button on the list. The letter
 * page never gets here, because the caller draws no footer for it.
 */
function Footer({ joint }: { joint: JointMailbox }) {
  const { id, palette } = useEnvelopeAppearance('together');
  const { mailbox, selection } = joint;
  const { page, loaded, busy, canPreview } = mailbox;
  const button = { palette, lookId: id };
  if (page === 'list' && selection.refs) {
    return (
      <SelectionFooter
        {...button}
        selection={selection}
        areFavorites={joint.list.filter === 'favorites'}
        onBack={joint.back}
      />
    );
  }
  if (page === 'list') {
    return (
      <SupportMailboxButton
        {...button}
        plus
        testID="together-create"
        label={t('Создать конверт')}
        disabled={!loaded || busy}
        onPress={joint.write}
      />
    );
  }
  if (page === 'compose') {
    return (
      <SupportMailboxButton
        {...button}
        testID="together-preview-button"
        treatment="compose"
        label={t('Посмотреть перед отправкой')}
        disabled={!canPreview}
        onPress={() => mailbox.go('preview')}
      />
    );
  }
  // Only the preview is left at this point. With a recipient, the main button sends and needs a
  // draft that can be previewed; without one, it leads back to compose and is held up only while
  // busy.
  const { peer } = mailbox.draft;
  return (
    <View style={{ gap: 8 }}>
      <SupportMailboxButton
        {...button}
        testID="together-send"
        label={t(peer ? 'Отправить конверт' : 'Выберите близкого человека')}
        disabled={peer ? !canPreview : busy}
        onPress={peer ? joint.send : () => mailbox.go('compose')}
      />
      <SupportMailboxButton
        {...button}
        secondary
        testID="together-edit"
        label={t('Изменить')}
        disabled={busy}
        onPress={() => mailbox.go('compose')}
      />
    </View>
  );
}
