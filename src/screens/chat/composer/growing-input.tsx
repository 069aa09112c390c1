import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { t } from '@/core/i18n/language';
import { endOfEditing } from '@/ui/kit/keyboard/end-of-editing';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText, SectionTextInput, useSectionFontScale } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { createEditingCommit } from './editing-commit';

export type GrowingMessageInputHandle = {
  /** The text to send, with the word that the keyboard is still composing. Undefined once the field has gone. */
  finishForSend(): string | undefined | Promise<string | undefined>;
  focus(): void;
  blur(): void;
  /** Puts a text in the place of the selection; false when it doesn't fit. */
  insert(text: string): boolean;
};

type GrowingMessageInputProps = {
  ref?: Ref<GrowingMessageInputHandle>;
  value: string;
  onChangeText: (text: string) => void;
  /** What was typed or pasted doesn't fit, and is refused. */
  onTooLong: () => void;
  editable: boolean;
  placeholder: string;
  onFocus: () => void;
};

const LINE = 24;
const MOST_LINES = 9;
const PADDING = 8;
const LOWEST = 46;

/** The field of a composer: as high as its text, or as what stands there without one, up to nine lines and the room there is. */
export function GrowingMessageInput({
  ref,
  value,
  onChangeText,
  onTooLong,
  editable,
  placeholder,
  onFocus,
}: GrowingMessageInputProps) {
  const scale = useSectionFontScale();
  const field = useRef<TextInput>(null);
  /** The newest text: the screen's own may be a drawing behind. */
  const text = useRef(value);
  const selection = useRef({ start: value.length, end: value.length });
  const isEditing = useRef(false);
  const [commit] = useState(createEditingCommit);
  /** Where the cursor belongs once the inserted text is shown; else the field keeps its own. */
  const [cursor, setCursor] = useState<number>();
  useLayoutEffect(() => {
    if (value === text.current) return;
    text.current = value;
    // Not typed here, as a draft that was read: what is inserted belongs behind it.
    selection.current = { start: value.length, end: value.length };
  }, [value]);
  useEffect(() => () => void commit.finish(), [commit]);

  const change = (next: string) => {
    if (next.length > MESSAGE_TEXT_LIMIT) return onTooLong();
    text.current = next;
    onChangeText(next);
  };
  useImperativeHandle(ref, () => ({
    focus: () => field.current?.focus(),
    blur: () => field.current?.blur(),
    finishForSend() {
      if (!field.current) return undefined;
      if (!isEditing.current) return text.current;
      return commit.wait(
        () => {
          field.current?.blur();
          // The next message follows at once: the keyboard stays.
          field.current?.focus();
        },
        () => new Error(t('Не получилось. Повторите попытку.')),
      );
    },
    insert(inserted) {
      if (!editable) return false;
      const old = text.current;
      const start = Math.min(selection.current.start, old.length);
      const end = Math.min(selection.current.end, old.length);
      const next = old.slice(0, start) + inserted + old.slice(end);
      if (next.length > MESSAGE_TEXT_LIMIT) return false;
      const place = start + inserted.length;
      selection.current = { start: place, end: place };
      setCursor(place);
      field.current?.focus();
      change(next);
      return true;
    },
  }));

  const metrics = { fontSize: chatUiSize(18), lineHeight: chatUiSize(LINE) };
  const highest = chatUiSize(MOST_LINES * LINE + 2 * PADDING) * scale;
  return (
    <View style={[styles.box, { maxHeight: highest }]}>
      <SectionText aria-hidden numberOfLines={MOST_LINES} ellipsizeMode="clip" style={[styles.mirror, metrics]}>
        {`${value || placeholder}\u200b`}
      </SectionText>
      <SectionTextInput
        ref={field}
        multiline
        accessibilityLabel={t('Сообщение')}
        value={value}
        editable={editable}
        placeholder={placeholder}
        placeholderTextColor={colors.composerMuted}
        selection={cursor === undefined ? undefined : { start: cursor, end: cursor }}
        onSelectionChange={({ nativeEvent }) => {
          selection.current = nativeEvent.selection;
          setCursor(undefined);
        }}
        onChangeText={next => {
          setCursor(undefined);
          change(next);
        }}
        onPressIn={onFocus}
        onFocus={() => {
          isEditing.current = true;
          onFocus();
        }}
        {...endOfEditing(final => {
          isEditing.current = false;
          if (final && final !== text.current) change(final);
          commit.finish(final && text.current);
        })}
        style={[styles.field, metrics, { color: colors.composerInk }]}
      />
    </View>
  );
}

const padding = {
  paddingTop: chatUiSize(PADDING),
  paddingBottom: chatUiSize(PADDING),
  paddingLeft: chatUiSize(12),
  // Room for the button of the emoji.
  paddingRight: chatUiSize(44),
};

const styles = StyleSheet.create({
  box: {
    flexShrink: 1,
    width: '100%',
    minHeight: chatUiSize(LOWEST),
    borderRadius: chatUiSize(23),
    overflow: 'hidden',
  },
  mirror: { ...padding, minHeight: chatUiSize(LOWEST), opacity: 0, pointerEvents: 'none', includeFontPadding: false },
  field: {
    ...padding,
    position: 'absolute',
    inset: 0,
    textAlignVertical: 'top',
    includeFontPadding: false,
    backgroundColor: 'transparent',
    // In a browser the height would be the user's.
    ...({ resize: 'none' } as object),
  },
});
