import { isValidElement, type ReactNode, useEffect, useState } from 'react';
import { isGenericServerTimeout } from './readable-errors';

export const NOTICE_DURATION_MS = 10_000;

/** The plain text of what a notice shows, nested elements included. */
export function noticeText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content);
  if (Array.isArray(content)) return content.map(noticeText).join('');
  return isValidElement<{ children?: ReactNode }>(content) ? noticeText(content.props.children) : '';
}

/**
 * Whether a notice is to be shown now. Each new text shows for `duration`; one that merely stays the same stays hidden
 * after that, so to show it again the caller has to change it. A plain server time-out never shows.
 */
export function useNoticeVisible(notice: string, duration = NOTICE_DURATION_MS): boolean {
  const [runOut, setRunOut] = useState<string>();
  const isEligible = notice !== '' && !isGenericServerTimeout(notice);
  useEffect(() => {
    setRunOut(undefined);
    if (!isEligible) return;
    const timer = setTimeout(() => setRunOut(notice), duration);
    return () => clearTimeout(timer);
  }, [notice, duration, isEligible]);
  return isEligible && notice !== runOut;
}
