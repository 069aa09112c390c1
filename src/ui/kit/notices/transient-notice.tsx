import type { ComponentProps } from 'react';
import { View } from 'react-native';
import { noticeText, useNoticeVisible } from '@/core/i18n/use-notice-visible';
import { SectionText } from '../text/section-text';
import { androidDefaultTextStyle } from '../text/ui-scale';
import { isMediaPermissionNotice, MediaPermissionHelp } from './media-permission';

export { NOTICE_DURATION_MS, useNoticeVisible } from '@/core/i18n/use-notice-visible';

/** A notice that leaves by itself. One about a missing camera or microphone also shows the way to the settings. */
export function TransientNotice({ style, ...rest }: ComponentProps<typeof SectionText>) {
  const text = noticeText(rest.children);
  if (!useNoticeVisible(text)) return null;
  const notice = <SectionText {...rest} style={[androidDefaultTextStyle, style]} />;
  if (!isMediaPermissionNotice(text)) return notice;
  return (
    <View>
      {notice}
      <MediaPermissionHelp />
    </View>
  );
}
