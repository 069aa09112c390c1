import { type ReactNode, useMemo } from 'react';
import { type StyleProp, StyleSheet, type TextStyle, type ViewProps } from 'react-native';
import { within } from '@/basics/within';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText, useSectionFontScale } from '@/ui/kit/text/section-text';
import { sharedStyle } from '@/ui/theme/shared-style';
import { firstPreviewUrl } from './link-preview';
import { linkedText } from './link-text';
import { MessageLinkPreview } from './preview-card';
import { needsSeparateMessageTail } from './text-tail';
import { useTextLayout } from './use-text-layout';

const FIRST_META = { width: chatUiSize(80), height: chatUiSize(14) };
const GAP = chatUiSize(2);

type TextMessageContentProps = {
  text: string;
  style: StyleProp<TextStyle>;
  /** Draws the time and what became of the message. */
  meta: (box: ViewProps) => ReactNode;
  /** All that changes how large `meta` is. */
  metaKey: string;
  /** How far `meta` may reach into the margin of the bubble. */
  outset: number;
};

/** A text with the time at the end of its last line, and what stands behind its first address. */
export function TextMessageContent({ text, style, meta, metaKey, outset }: TextMessageContentProps) {
  const scale = useSectionFontScale();
  const isApart = useMemo(() => needsSeparateMessageTail(text), [text]);
  const words = useMemo(() => linkedText(text), [text]);
  const url = useMemo(() => firstPreviewUrl(text), [text]);
  const { textProps, roomProps, metaProps, textScale, ...measured } = useTextLayout({
    key: `${scale} ${text}`,
    metaKey: `${scale} ${metaKey}`,
    firstMeta: FIRST_META,
    gap: GAP,
  });
  const { width } = measured.meta;
  const trim = isApart ? 0 : measured.trim;
  // The system enlarges what stands inside a text together with it, but never makes it smaller.
  const shrunk = within(textScale, 0.1, 1);
  const room = { width: Math.max(1, width + chatUiSize(6) - outset) / shrunk, height: 1 / shrunk };
  const content = (
    <PlainView style={styles.column}>
      <SectionText {...textProps} style={[style, styles.text, trim > 0 && { marginBottom: -trim }]}>
        {words}
        {!isApart && <PlainView {...roomProps} aria-hidden style={[sharedStyle(room), roomProps.style]} />}
      </SectionText>
      {meta({ ...metaProps, style: [isApart ? styles.below : styles.corner, sharedStyle({ right: -outset })] })}
    </PlainView>
  );
  if (!url) return content;
  return (
    <PlainView style={styles.column}>
      {content}
      <MessageLinkPreview key={url} url={url} />
    </PlainView>
  );
}

const styles = StyleSheet.create({
  column: { maxWidth: '100%' },
  text: { flexShrink: 0, textAlignVertical: 'top' },
  corner: { position: 'absolute', bottom: 0 },
  below: { alignSelf: 'flex-end', top: -chatUiSize(2) },
});
