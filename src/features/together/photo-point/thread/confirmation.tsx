/*
 * Asks for a last confirmation in a sheet at the bottom, over a dimmed backdrop. What is asked,
 * about which question, the comment and any error all live in the control; this component shows
 * them and hands taps and typing back. Cancelling or tapping beside the sheet clears the asked
 * decision, which makes the sheet vanish, while confirming calls decide. During a sending
 * everything that could change or close it is blocked.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import { useInsets } from '@/platform/window-frame';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointAction } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import type { Company } from './comments';
import type { Decision } from './thread-view';
import type { ThreadControl } from './use-thread';

/**
 * The hint is optional: without one, the sheet shows the question's own text in that place, as it
 * does for agreeing.
 */
type Words = { title: string; hint?: string; action: string };

/**
 * These are the texts handed to t() during rendering. Translating them here would fix them to the
 * language in use when the module loads. The mapped type makes a new decision without words a
 * compile error.
 */
const words: { readonly [decision in Decision]: Words } = {
  agree: { title: 'Согласен с', action: 'Согласен' },
  finish: {
    title: 'Выбрать и завершить обсуждение?',
    hint: 'Все участники увидят итог. Старые комментарии сохранятся, новые добавить будет нельзя.',
    action: 'Завершить',
  },
  remove: {
    title: 'Удалить эту отметку?',
    hint: 'Отметка и её обсуждение исчезнут из карточки. Согласия к ней отменятся. Фото и остальные отметки сохранятся.',
    action: 'Удалить отметку',
  },
};

/** Asks once more before something is decided for everybody. */
export function Confirmation({ control, company }: { control: ThreadControl; company: Company }) {
  const { ink, muted, paper, line, titleFont } = usePhotoPointLook();
  const insets = useInsets();
  const { asked, question, comment, isBusy, ask, explain, decide, error } = control;
  // Both are needed: the question can disappear while the sheet is open, for instance when it is
  // removed elsewhere, and then there is nothing left to decide about. The hooks stand above this
  // return so that they run in the same order whether the sheet shows or not.
  if (!asked || !question) return null;
  const { title, hint, action } = words[asked];
  // Removing looks different from the other two: its button isn't the primary one and has no tick
  // before its label.
  const isRemoval = asked === 'remove';
  // The backdrop comes first so that the sheet lies over it and takes its own taps. Only agreeing
  // has a comment field, whose text lives in the control and so outlasts a render. The confirm
  // button asks may again on each render: a right that is lost while the sheet is open disables
  // it. The promise of decide isn't awaited here, so a failure reaches the user by way of the
  // control's error, shown above the buttons. Taps are handled while the keyboard is up, so
  // confirming doesn't take a first tap to close it.
  return (
    <View testID="photo-point-agreement-overlay" aria-modal style={styles.room}>
      <MenuBackdrop color="#10141a88" disabled={isBusy} onDismiss={() => ask(undefined)} />
      <View style={[styles.sheet, { backgroundColor: paper, borderColor: line }]}>
        <ServiceScrollView
          testID="photo-point-agreement-scroll"
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={[styles.content, { paddingBottom: insets.bottom + uiSize(16) }]}
        >
          <View style={[styles.grab, { backgroundColor: line }]} />
          <SectionText accessibilityRole="header" style={[styles.title, { color: ink, fontFamily: titleFont }]}>
            {t(title)}
          </SectionText>
          <View style={styles.point}>
            <PhotoPointIcon name="dot" size={18} />
            <SectionText style={[styles.name, { color: ink }]}>
              {`${t('№{0}', [question.number])} · ${company.nameOf(question.entry.author)}`}
            </SectionText>
          </View>
          <SectionText testID="photo-point-confirm-hint" style={[styles.hint, { color: muted }]}>
            {hint ? t(hint) : photoPointEntryQuestion(question.entry).text}
          </SectionText>
          {asked === 'agree' && (
            <SectionTextInput
              testID="photo-point-agreement-comment"
              accessibilityLabel={t('Комментарий — необязательно')}
              placeholder={t('Комментарий — необязательно')}
              placeholderTextColor={muted}
              multiline
              maxLength={3800}
              editable={!isBusy}
              value={comment}
              onChangeText={explain}
              style={[styles.input, { color: ink, borderColor: line }]}
            />
          )}
          {error !== '' && (
            <SectionText accessibilityRole="alert" style={[styles.hint, { color: ink }]}>
              {t(error)}
            </SectionText>
          )}
          <View style={styles.actions}>
            <PhotoPointAction
              id="photo-point-agreement-cancel"
              label={t('Отмена')}
              disabled={isBusy}
              run={() => ask(undefined)}
              style={styles.action}
            />
            <PhotoPointAction
              id="photo-point-agreement-send"
              label={isRemoval ? t(action) : `✓ ${t(action)}`}
              primary={!isRemoval}
              disabled={isBusy || !control.may[asked](question)}
              run={() => void decide()}
              style={styles.action}
            />
          </View>
        </ServiceScrollView>
      </View>
    </View>
  );
}

/**
 * The sheet sits at the bottom and takes at most 88% of the height, which leaves a strip of
 * backdrop to tap; longer content scrolls inside. On wide windows it stops at 600 and is centred.
 * The content's bottom padding is replaced during rendering by one that adds the window's inset,
 * so the buttons stay clear of the system's edge. The name may shrink to nothing in its row, which
 * lets long names wrap beside the icon instead of running out.
 */
const styles = StyleSheet.create({
  room: { flex: 1, justifyContent: 'flex-end', alignItems: 'center' },
  sheet: {
    width: '100%',
    maxWidth: 600,
    maxHeight: '88%',
    borderTopWidth: 1,
    borderTopLeftRadius: uiSize(20),
    borderTopRightRadius: uiSize(20),
    overflow: 'hidden',
  },
  content: { gap: uiSize(12), padding: uiSize(18) },
  grab: { alignSelf: 'center', width: uiSize(44), height: uiSize(5), borderRadius: uiSize(3) },
  title: { fontSize: uiSize(21), fontWeight: '700' },
  point: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  name: { flex: 1, minWidth: 0, fontSize: uiSize(16), fontWeight: '700' },
  hint: { fontSize: uiSize(16), lineHeight: uiSize(21) },
  input: {
    minHeight: uiSize(60),
    maxHeight: uiSize(150),
    padding: uiSize(12),
    borderWidth: 1,
    borderRadius: uiSize(12),
    fontSize: uiSize(16),
    textAlignVertical: 'top',
  },
  actions: { flexDirection: 'row', gap: uiSize(10) },
  // As wide as their words need.
  action: { flexGrow: 1, flexShrink: 1 },
});
