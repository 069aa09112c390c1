import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { noticeStyles } from './notice-styles';

type PlateProps = { children: string };

/** What went wrong, translated. It leaves by itself. */
export function FailurePlate({ children }: PlateProps) {
  return (
    <TransientNotice accessibilityRole="alert" style={[noticeStyles.plate, noticeStyles.failure]}>
      {children}
    </TransientNotice>
  );
}

/** What was done or is going on, translated. */
export function StatePlate({ children }: PlateProps) {
  return (
    <SectionText accessibilityLiveRegion="polite" style={[noticeStyles.plate, noticeStyles.success]}>
      {children}
    </SectionText>
  );
}
