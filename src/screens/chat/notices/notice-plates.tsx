import { View } from 'react-native';
import { isMediaPermissionNotice } from '@/ui/kit/notices/media-permission';
import { TransientNotice, useNoticeVisible } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { noticeStyles } from './notice-styles';

type PlateProps = { children: string };

/** What went wrong, translated. It leaves by itself. */
export function FailurePlate({ children }: PlateProps) {
  const isShown = useNoticeVisible(children);
  if (!isShown) return null;
  if (isMediaPermissionNotice(children)) {
    // The way to the settings stands below it, and can't be read on the wallpaper itself.
    return (
      <View style={[noticeStyles.sheet, { backgroundColor: colors.surface }]}>
        <TransientNotice accessibilityRole="alert" style={[noticeStyles.words, { color: colors.red }]}>
          {children}
        </TransientNotice>
      </View>
    );
  }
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
