/*
 * Draws the bar of a selection: how many messages are selected, a button to leave, and buttons to
 * forward, copy or delete them together. It decides only what is enabled and what is said; the
 * work goes to `forwarding`, `deletion` and `actions.copy`, which all receive the same `selected`.
 * Under the buttons stand the reason why forwarding is refused and the last error, if there are
 * any.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { writtenText } from '@/model/activities/packet-text';
import type { AnyMessage } from '@/model/messages/message-records';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ChatActions } from './chat-actions';

/** Stands in the place of the composer while messages are being selected. */
export function MessageSelectionToolbar<Message extends AnyMessage>({ actions }: { actions: ChatActions<Message> }) {
  const { work, selection, forwarding, deletion, covered } = actions;
  const { error } = work;
  // `useMessageSelection` filters the messages of the chat by the selected keys, so one that has
  // left the chat isn't counted, and the list can be empty while the selection is still open.
  const selected = selection.messages;
  const isDisabled = work.isBusy || !selected.length;
  // An untranslated reason, or an empty string if these messages can be forwarded. It switches off
  // forwarding alone; copying and deleting remain possible.
  const refusal = forwarding.refusal(selected);
  // For copying, one message with written text is enough: with three selected, two of them without
  // any, the button stays enabled. The error is left out while `covered` is set.
  return (
    <View style={looks.bar}>
      <View style={styles.heading}>
        <SectionText accessibilityLiveRegion="polite" style={[styles.count, { color: colors.ink }]}>
          {`${t('Выбрано:')} ${selected.length}`}
        </SectionText>
        <CloseButton label={t('Отменить выбор')} onPress={selection.cancelSelection} style={styles.close} />
      </View>
      <View style={styles.actions}>
        <ToolbarButton
          label={t('Переслать выбранные')}
          title={t('Переслать')}
          icon="forward"
          disabled={isDisabled || refusal !== ''}
          onPress={() => forwarding.beginForward(selected)}
        />
        <ToolbarButton
          label={t('Копировать выбранные')}
          title={t('Копировать')}
          icon="copy"
          disabled={isDisabled || !selected.some(writtenText)}
          onPress={() => void actions.copy(selected)}
        />
        <ToolbarButton
          label={t('Удалить выбранные')}
          title={t('Удалить')}
          icon="trash"
          color="#c44e58"
          disabled={isDisabled}
          onPress={() => deletion.beginDelete(selected)}
        />
      </View>
      {refusal !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={[styles.refusal, { color: colors.muted }]}>
          {t(refusal)}
        </SectionText>
      )}
      {error !== '' && !covered && (
        <TransientNotice accessibilityRole="alert" style={{ color: colors.red }}>
          {error}
        </TransientNotice>
      )}
    </View>
  );
}

/**
 * `label` is read out and says what the button acts on; `title` is the shorter text under the
 * icon.
 */
type ToolbarButtonProps = {
  label: string;
  title: string;
  icon: IconName;
  color?: string;
  disabled: boolean;
  onPress: () => void;
};

/**
 * `color` reaches only the icon, the title keeps its own. A `Pressable` doesn't look different
 * when disabled, so the dimming is done here.
 */
function ToolbarButton({ label, title, icon, color = colors.blue, disabled, onPress }: ToolbarButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && { opacity: 0.4 }]}
    >
      <Icon name={icon} size={22} color={color} />
      <SectionText style={{ fontSize: chatUiSize(13), color: colors.ink }}>{title}</SectionText>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  bar: {
    paddingHorizontal: chatUiSize(14),
    paddingBottom: chatUiSize(14),
    borderTopWidth: 1,
    borderTopColor: colors.line,
    backgroundColor: colors.surface,
  },
}));

/**
 * `minWidth` keeps a button with a short title wide enough to hit, and `space-around` spreads the
 * three evenly.
 */
const styles = StyleSheet.create({
  heading: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  count: { fontSize: chatUiSize(16), fontWeight: '600' },
  close: { width: chatUiSize(44), height: chatUiSize(44) },
  refusal: { paddingTop: chatUiSize(4), fontSize: chatUiSize(13), textAlign: 'center' },
  actions: { flexDirection: 'row', justifyContent: 'space-around' },
  button: { alignItems: 'center', gap: chatUiSize(3), minWidth: chatUiSize(80), paddingVertical: chatUiSize(4) },
});
