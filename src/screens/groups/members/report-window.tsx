/*
 * Holds the complaint form in a window and decides whether the complaint is still possible. On
 * opening it remembers the user's own membership epoch, a lease on the profile and an abort
 * controller; later checks compare with these. The form gets its check and send functions from
 * here, and reports back whether it is busy or has text, which controls closing.
 */
import { useEffect, useRef, useState } from 'react';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { hex } from '@/core/crypto/codecs';
import { t } from '@/core/i18n/language';
import { memberEpoch } from '@/model/messages/groups/group-record';
import type { ModerationRequest } from '@/net/api/records/moderation';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useAskingClose } from '@/ui/kit/windows/ask-to-discard';
import { GroupWindow } from '../window/group-window';
import { leaseGroupProfile } from './group-profile';
import { ReportUser } from './report-form';

type GroupReportUserProps = {
  hub: GroupHub;
  groupId: string;
  /** Whom it is about. */
  publicKey: string;
  name: string;
  onClose: () => void;
};

const CHANGED = 'Состав чата или профиль изменился. Откройте меню участника заново.';

/** A complaint about a member, who may leave while it is being written. */
export function GroupReportUser({ hub, groupId, publicKey, name, onClose }: GroupReportUserProps) {
  const [isBusy, setBusy] = useState(false);
  const [isWritten, setWritten] = useState(false);
  // Asks first while there is unsent text; the form's last button uses onClose directly, since by
  // then nothing can be lost.
  const close = useAskingClose(isWritten, onClose);
  // Taken once, so own stays the epoch at opening. Computed anew at each drawing, it would equal
  // the current one and no change would be noticed.
  const [{ own, profile, closing }] = useState(() => ({
    own: ownEpoch(hub, groupId),
    profile: leaseGroupProfile(hub),
    closing: new AbortController(),
  }));
  // Only the user's own membership is compared. The person complained about may leave or be
  // removed without stopping the complaint, but nobody can complain about themselves.
  const isCurrent = () => publicKey !== hub.publicKey && !!own && ownEpoch(hub, groupId) === own;
  const isPossible = useGroups(isCurrent);
  /** From then on the user needn't be in the group any more: they may have been removed for it. */
  const isReceived = useRef(false);

  // Both a closed profile and a closed window abort the one controller, whose signal goes to the
  // request.
  useEffect(() => {
    const abort = () => closing.abort();
    profile.signal.addEventListener('abort', abort);
    return () => {
      profile.signal.removeEventListener('abort', abort);
      abort();
    };
  }, [profile, closing]);

  const check = () => {
    profile.requireOpen();
    // Reads the hub at the moment of the call and not at the last drawing, so it also works
    // between waits.
    if (closing.signal.aborted || !(isReceived.current || isCurrent())) throw new Error(CHANGED);
  };
  const send = async (complaint: ModerationRequest) => {
    await profile.check();
    check();
    const receipt = await hub.api.reportGroupUser(complaint, closing.signal);
    // Must be set before the checks below. If the user loses the membership during the request,
    // they would otherwise throw and a received complaint would look failed.
    isReceived.current = true;
    await profile.check();
    check();
    return receipt;
  };
  // A running attempt keeps the form mounted even when the membership changes, so its result can
  // still be shown. If it then fails, the notice takes the form's place.
  return (
    <GroupWindow compact smallWindow title={t('Пожаловаться')} busy={isBusy} onClose={close}>
      {isPossible || isBusy || isReceived.current ? (
        <ReportUser
          groupId={groupId}
          groupEpoch={own!}
          target={publicKey}
          name={name}
          randomId={() => hex(hub.random(16))}
          assertAvailable={check}
          send={send}
          onBack={close}
          onClose={onClose}
          onBusy={setBusy}
          onWritten={setWritten}
        />
      ) : (
        <>
          <SectionText accessibilityRole="alert" style={g.error}>
            {t(CHANGED)}
          </SectionText>
          <Button compact secondary onPress={onClose}>
            {t('Закрыть')}
          </Button>
        </>
      )}
    </GroupWindow>
  );
}

/** The user's membership, as long as the group is theirs. */
function ownEpoch({ groups, publicKey }: GroupHub, groupId: string): string | undefined {
  // A group that is missing or not active gives undefined, which isCurrent takes as no membership.
  const group = groups.find(({ id, state }) => id === groupId && state === 'active');
  return group && memberEpoch(group, publicKey);
}
