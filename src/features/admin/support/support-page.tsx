/*
 * Puts the support page together around one SupportMailbox, which useMailbox creates, polls and
 * disposes of with the page. The mailbox is handed down, and each part picks its own fields from
 * the state through usePart. Choosing somebody in the queue changes selected and choices there,
 * which makes Talk show that person's messages and answer field. Leaving and opening moderation
 * both depend on whether answers are begun, as drafts live in the mailbox alone.
 */
import { View } from 'react-native';
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { discardAdmin, useAdminBack } from '../form/back-action';
import { AdminFailure, AdminPageHead, AdminSuccess } from '../form/page-parts';
import { AdminModerationSummary } from '../moderation/moderation-summary';
import type { BackSlot } from '../section-props';
import { MessageThread } from './message-thread';
import { Reply } from './reply';
import { RequestQueue } from './request-queue';
import { type SupportMailbox, useMailbox } from './support-mailbox';

type SupportPageProps = { client: ServerClient; onBack: () => void; onModeration: () => void; backRef: BackSlot };

/** Each of its parts is drawn for what it shows alone: a poll and a letter typed touch no message. */
export function SupportPage({ client, onBack, onModeration, backRef }: SupportPageProps) {
  const mailbox = useMailbox(client);
  // Drafts aren't part of the state. write and send change them before they update it, so
  // hasDrafts is already right when watchers are told.
  const { isSending, isBusy, isLocked, isWritten } = usePart(mailbox, ({ sending, download, unconfirmed }) => ({
    isSending: sending,
    isBusy: sending || download !== '',
    isLocked: unconfirmed !== undefined,
    isWritten: mailbox.hasDrafts(),
  }));
  // A large file takes long: whoever leaves doesn't want it any more.
  const leave = useAdminBack(backRef, onBack, { dirty: isWritten || isLocked, busy: isSending });
  // Moderation takes the place of this page, which disposes of the mailbox and its drafts, so
  // begun answers go through discardAdmin first.
  const openModeration = () => {
    if (isWritten) discardAdmin(onModeration);
    else onModeration();
  };
  return (
    <>
      <AdminPageHead title="Служба поддержки" busy={isSending} onLeave={leave} />
      <AdminModerationSummary client={client} onOpen={openModeration} disabled={isBusy || isLocked} />
      <SectionText style={g.small}>{t('Сначала самые ранние обращения без ответа.')}</SectionText>
      <Button secondary disabled={isSending} onPress={() => void mailbox.poll()}>
        {t('Обновить')}
      </Button>
      <RequestQueue mailbox={mailbox} />
      <Talk mailbox={mailbox} />
      <Notices mailbox={mailbox} />
    </>
  );
}

/**
 * The messages of the selected person, and the answer below them. The queue may fill the screen: who is chosen there comes into
 * sight.
 */
function Talk({ mailbox }: { mailbox: SupportMailbox }) {
  // The mailbox keeps the old overview object when a poll brings no news, so the entry found is
  // the same object too.
  const entry = usePart(mailbox, ({ overview, selected }) =>
    overview?.items.find(({ publicKey }) => publicKey === selected),
  );
  const { choices, hasThread } = usePart(mailbox, ({ choices, thread }) => ({
    choices,
    hasThread: thread !== undefined,
  }));
  // Also shown before the first overview has come, and when the selected person is no longer in
  // it.
  if (!entry) return <SectionText style={g.small}>{t('Выберите обращение из очереди.')}</SectionText>;
  // The talk that opens by itself has choices 0 and gets a plain View, so the page doesn't move on
  // arrival. The next selection makes it 1, but RevealedPart waits for the thread, as there are no
  // messages to reveal before. The key mounts the frame anew for each choice, even of the same
  // person.
  const Frame = choices > 0 && hasThread ? RevealedPart : View;
  return (
    <Frame key={choices} style={{ gap: uiSize(20) }}>
      <MessageThread mailbox={mailbox} entry={entry} />
      <Reply mailbox={mailbox} />
    </Frame>
  );
}

function Notices({ mailbox }: { mailbox: SupportMailbox }) {
  // failure tells why an answer may not have left, error why news didn't come. They are separate,
  // so a failed poll doesn't replace the reason of a failed send.
  const { notice, failure, error } = usePart(mailbox, state => ({
    notice: state.notice,
    failure: state.failure,
    error: state.error,
  }));
  return (
    <>
      <AdminSuccess text={notice} />
      <AdminFailure text={failure} />
      <TransientNotice accessibilityRole="alert" style={g.error}>
        {t(error)}
      </TransientNotice>
    </>
  );
}
