import type { ComponentProps } from 'react';
import { View } from 'react-native';
import { noticeText, useNoticeVisible } from '@/core/i18n/use-notice-visible';
import { SectionText } from '../text/section-text';
import { androidDefaultTextStyle } from '../text/ui-scale';
import { isMediaPermissionNotice, MediaPermissionHelp } from './media-permission';

export { NOTICE_DURATION_MS, useNoticeVisible } from '@/core/i18n/use-notice-visible';

type TransientNoticeProps = ComponentProps<typeof SectionText> & {
  /** It doesn't leave for now. */
  stays?: boolean;
};

/** A notice that leaves by itself. One about a missing camera or microphone also shows the way to the settings. */
export function TransientNotice({ stays = false, style, ...rest }: TransientNoticeProps) {
  const text = noticeText(rest.children);
  const isFresh = useNoticeVisible(text);
  if (!isFresh && !stays) return null;
  const notice = <SectionText {...rest} style={[androidDefaultTextStyle, style]} />;
  if (!isMediaPermissionNotice(text)) return notice;
  return (
    <View>
      {notice}
      <MediaPermissionHelp />
    </View>
  );
}
