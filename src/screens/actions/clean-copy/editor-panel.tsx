/*
 * Shows the buttons, hints and region list for one clean copy, and keeps no state of its own. What
 * is seen is worked out from `state` at each render; a press calls a method of `editing`, and its
 * effect comes back as a new `state` from the window. The texts follow the work: a hint while
 * drawing, a busy line while something runs, then the languages read, an error, and either the
 * regions or a note that there are none.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { type CleanCopyEditing, type CleanCopyState, isEditable } from './editing';
import { EditorButton } from './editor-button';
import { RegionList } from './region-list';

/**
 * `state` must be the snapshot that the window subscribes to. Reading `editing.state()` here
 * instead would not make the panel render again after a change.
 */
type EditorPanelProps = {
  editing: CleanCopyEditing;
  state: CleanCopyState;
  /** It stands beside the photo, and not below it. */
  isBeside: boolean;
};

/**
 * In characters, for each language name, so that one long name cannot fill the hint.
 */
const LONGEST_LANGUAGE = 24;

/** What can be done with the photo, and how far that is. */
export function EditorPanel({ editing, state, isBeside }: EditorPanelProps) {
  const { phase, photo, regions, earlier, isDrawing, error, reading } = state;
  // True while the photo loads, while a recognition or rendering runs, and while the photo is not
  // on the screen. The methods of `editing` that change regions or begin work check the same
  // condition themselves, so a late press does no harm to the state.
  const disabled = !isEditable(state);
  // Counts the selected regions only. With three regions and one switched off it is 2, and "all"
  // can be pressed; at 3 of 3 that button is disabled, since `selectAll` would only add an undo
  // step that changes nothing.
  const covered = regions.filter(({ selected }) => selected).length;
  // Used in both branches below: after `clear` the list is empty, but `earlier` is not, and the
  // way back must still be offered.
  const undo = (
    <EditorButton
      id="undo"
      title={t('Отменить действие')}
      disabled={disabled || !earlier.length}
      onPress={editing.undo}
    />
  );
  const note = [styles.note, { color: colors.text }];
  // `error` holds the untranslated text, so it passes through `t` only here. `reading` is absent
  // until a recognition succeeds, which tells an untouched photo from one that was searched.
  return (
    <ScrollView
      style={[isBeside ? styles.beside : styles.below, { borderColor: colors.line }]}
      contentContainerStyle={styles.content}
    >
      <SectionText testID="clean-copy-privacy-hint" style={note}>
        {t(
          'Проверьте копию сами: распознавание может пропустить данные. Лица скрывайте вручную. Оригинал не изменится.',
        )}
      </SectionText>
      <View style={styles.row}>
        <EditorButton
          id="recognize"
          title={t('Найти личные данные')}
          accented
          disabled={disabled}
          onPress={() => void editing.recognize()}
        />
        <EditorButton
          id="manual"
          title={t(isDrawing ? 'Закончить выделение' : 'Выделить вручную')}
          disabled={disabled}
          onPress={editing.toggleDrawing}
        />
      </View>
      {isDrawing && (
        <SectionText accessibilityLiveRegion="polite" style={note}>
          {t('Проведите по фото, чтобы закрыть область непрозрачной плашкой.')}
        </SectionText>
      )}
      {(phase === 'recognizing' || phase === 'rendering') && (
        <SectionText testID="clean-copy-busy" accessibilityLiveRegion="polite" style={note}>
          {t(phase === 'recognizing' ? 'Ищем текст на устройстве…' : 'Создаём отдельную копию…')}
        </SectionText>
      )}
      {photo && (
        <SectionText testID="clean-copy-language-hint" style={[styles.small, { color: colors.muted }]}>
          {reading ? languagesRead(reading) : t('Доступность распознавания зависит от языка и устройства.')}
        </SectionText>
      )}
      {error !== '' && (
        <SectionText testID="clean-copy-error" accessibilityRole="alert" style={[styles.note, { color: colors.red }]}>
          {t(error)}
        </SectionText>
      )}
      {regions.length > 0 ? (
        <>
          <SectionText testID="clean-copy-selected-count" style={[styles.count, { color: colors.ink }]}>
            {`${t('Скрыто областей')}: ${covered}`}
          </SectionText>
          <View style={styles.row}>
            {undo}
            <EditorButton
              id="all"
              title={t('Скрыть все найденное')}
              disabled={disabled || covered === regions.length}
              onPress={editing.selectAll}
            />
            <EditorButton id="clear" title={t('Убрать все плашки')} disabled={disabled} onPress={editing.clear} />
          </View>
          <RegionList editing={editing} state={state} />
        </>
      ) : (
        <>
          {earlier.length > 0 && <View style={styles.row}>{undo}</View>}
          <SectionText style={note}>
            {t(
              reading
                ? 'Подходящие данные не найдены. Это не гарантия, что их нет на фото.'
                : 'Пока ничего не скрыто. Можно найти данные или выделить область вручную.',
            )}
          </SectionText>
        </>
      )}
    </ScrollView>
  );
}

/**
 * For `['ru']` with limited support this gives the warning first and then the label with "RU". An
 * empty list leaves the label with nothing after it.
 */
function languagesRead({ languages, isLimited }: NonNullable<CleanCopyState['reading']>): string {
  // The space at the end parts the warning from the label that follows.
  const warning = isLimited ? `${t('Поддерживаются не все языки. Проверьте пропуски вручную.')} ` : '';
  const names = languages.map(language => language.slice(0, LONGEST_LANGUAGE).toUpperCase()).join(', ');
  return `${warning}${t('Языки распознавания')}: ${names}`;
}

/**
 * Neither place lets the panel grow, so the photo gets the room that is left; what does not fit
 * scrolls inside the panel.
 */
const styles = StyleSheet.create({
  below: { flexGrow: 0, flexShrink: 1, maxHeight: 285, borderTopWidth: 1 },
  beside: { flexGrow: 0, width: '50%', maxWidth: uiSize(440), borderLeftWidth: 1 },
  content: { gap: uiSize(8), paddingHorizontal: uiSize(16), paddingVertical: uiSize(10) },
  row: { flexDirection: 'row', gap: uiSize(8) },
  note: { fontSize: uiSize(14), lineHeight: uiSize(19) },
  small: { fontSize: uiSize(12), lineHeight: uiSize(16) },
  count: { fontSize: uiSize(15), fontWeight: '600' },
});
