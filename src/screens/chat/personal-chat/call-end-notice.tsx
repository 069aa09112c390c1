import { useEffect, useState } from 'react';
import { sharedTime } from '@/basics/shared-time';
import { callLabel } from '@/calls/state/call-labels';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { hasBrokenOff, isStartCallFailure } from '@/calls/state/call-state';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import { useHub } from '@/screens/shell/messenger-context';
import { SectionText } from '@/ui/kit/text/section-text';
import { noticeStyles } from '../notices/notice-styles';
import { chatCallText } from './call-text';

const SHOWN_MS = 3000;
/** Of a call that ended before nobody has to be told when they open the chat. */
const RECENT_MS = 10_000;
const MOST_SESSIONS = 64;
const ENDED_BEFORE = /^Звонок уже заверш[её]н/;

/** The ends that were told. A chat that is opened again doesn't tell them again. */
const told = new WeakMap<object, Set<string>>();

function isNews(scope: object, session: string): boolean {
  const sessions = told.get(scope) ?? new Set();
  told.set(scope, sessions);
  if (sessions.has(session)) return false;
  sessions.add(session);
  if (sessions.size > MOST_SESSIONS) sessions.delete(sessions.keys().next().value!);
  return true;
}

type CallEndNoticeProps = {
  peer: string;
  clearedAt: number;
  /** From then on a call that could not begin is told as long as no row tells of it. */
  failuresSince: number;
  /** Those that have a row. */
  calls: readonly CallLogEntry[];
};

/** Tells for a moment that a call is over, under the newest message. */
export function CallEndNotice({ peer, clearedAt, failuresSince, calls }: CallEndNoticeProps) {
  const { ended, scope, failedAt } = useHub(hub => endedCall(hub?.dialogs.get(peer)));
  const row = calls.find(({ id }) => id === ended?.session);
  // Of a call that nobody took, the row alone says when it was.
  const isCleared = !row && clearedAt > 0 && Math.max(ended?.startedAt ?? 0, failedAt) <= clearedAt;
  const call = isCleared ? undefined : ended;
  const isFailure = isStartCallFailure(call?.reason);
  const isOld = row !== undefined && row.time < sharedTime() - RECENT_MS;
  // A call that has broken off is told wherever the user is.
  const isToldHere = call && !isFailure && !isOld && !hasBrokenOff(call);
  const isTold = useTold(scope, isToldHere ? call.session : undefined);
  const hasFailureRow = calls.some(({ reason }) => isStartCallFailure(reason));
  const isShown = isFailure ? !hasFailureRow && failedAt > failuresSince : isTold;
  if (!call || !isShown) return null;
  return (
    <SectionText accessibilityLiveRegion="polite" style={[noticeStyles.plate, noticeStyles.event]}>
      {chatCallText(callLabel(call))}
    </SectionText>
  );
}

function endedCall(dialog: Dialog | undefined) {
  const { call, conversation, failureTime = 0 } = dialog ?? {};
  const hasEnded = call?.phase === 'ended' && !ENDED_BEFORE.test(call.reason ?? '');
  return { ended: hasEnded ? call : undefined, scope: conversation, failedAt: failureTime };
}

function useTold(scope: object | undefined, session: string | undefined): boolean {
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    if (!scope || !session || !isNews(scope, session)) return;
    setShown(session);
    const timer = setTimeout(() => setShown(undefined), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [scope, session]);
  return shown !== undefined && shown === session;
}
