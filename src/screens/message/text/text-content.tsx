import { type ReactNode, useMemo } from 'react';
import { type StyleProp, StyleSheet, type TextStyle, useWindowDimensions, View } from 'react-native';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText, useSectionFontScale } from '@/ui/kit/text/section-text';
import { MessageLinkText } from './link-text';
import { MessageLinkPreview } from './preview-card';
import { messageTailTrim, needsSeparateMessageTail } from './text-tail';
import { useTextLayout } from './use-text-layout';

const FIRST_META = { width: chatUiSize(80), height: chatUiSize(14) };

type TextMessageContentProps = {
  text: string;
  style: StyleProp<TextStyle>;
  /** The time and what became of the message. */
  meta: ReactNode;
  /** How far `meta` may reach into the margin of the bubble. */
  outset: number;
};

/** A text with the time at the end of its last line, and what stands behind its first address. */
export function TextMessageContent({ text, style, meta, outset }: TextMessageContentProps) {
  const { fontScale: textScale } = useWindowDimensions();
  const sectionScale = useSectionFontScale();
  const isApart = useMemo(() => needsSeparateMessageTail(text), [text]);
  const measured = useTextLayout(JSON.stringify([text, style, textScale, sectionScale]));
  const { width, height } = measured.meta ?? FIRST_META;
  const trim = isApart ? 0 : messageTailTrim(measured.layout, height, chatUiSize(2));
  // The system enlarges what stands inside a text together with it, but never makes it smaller.
  const shrunk = Math.min(1, Math.max(0.1, textScale));
  return (
    <View style={[styles.column, { minWidth: Math.max(0, width - outset) }]}>
      <View>
        <SectionText {...measured.textProps} style={[style, styles.text, { marginBottom: -trim }]}>
          <MessageLinkText text={text} />
          {!isApart && (
            <View
              {...measured.roomProps}
              aria-hidden
              style={{ width: Math.max(1, width + chatUiSize(6) - outset) / shrunk, height: 1 / shrunk }}
            />
          )}
        </SectionText>
        <View
          {...measured.metaProps}
          style={isApart ? [styles.below, { right: -outset }] : [styles.corner, { right: -outset }]}
        >
          {meta}
        </View>
      </View>
      <MessageLinkPreview text={text} />
    </View>
  );
}

const styles = StyleSheet.create({
  column: { maxWidth: '100%' },
  text: { flexShrink: 0, textAlignVertical: 'top' },
  corner: { position: 'absolute', bottom: 0 },
  below: { alignSelf: 'flex-end', top: -chatUiSize(2) },
});
