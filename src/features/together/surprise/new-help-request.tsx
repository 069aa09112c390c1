/*
 * Draws the form for a request for help: a title, a note, numbered cards and the people it goes
 * to. It keeps no state: the fields show `request.draft`, each change goes out through `edit`, and
 * the new text comes back with the next draft. The last button calls `publish` and stays off until
 * `canPublish` allows it.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  EXPERIMENT_ITEM_LIMIT,
  EXPERIMENT_MAX_ITEMS,
  EXPERIMENT_NOTE_LIMIT,
  EXPERIMENT_TITLE_LIMIT,
} from '@/model/activities/experiment/packet';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { Chip, type HelpPartProps, helpStyles, Paper, tint, WarmButton } from './help-parts';

/** The form in which somebody asks for help. */
export function NewHelpRequest({ request, palette }: HelpPartProps) {
  // Calls of `edit` name just the parts that change, such as `{ title }`, and count on the rest of
  // the draft being kept.
  const { draft, edit, isFree, canPublish, publish, people, own } = request;
  // The list is replaced and not changed in place: `with`, `toSpliced` and the spread all make a
  // new array. Removing the second of ['a', 'b', 'c'] gives ['a', 'c'], and as fields are keyed by
  // place, the second field now shows 'c'. The × is there only with more than one card, so the
  // last one can't be removed here, and the button for another goes away at
  // `EXPERIMENT_MAX_ITEMS`.
  const { items } = draft;
  const { ink, muted } = palette;
  // Shared by all text fields of the form, so that they lock together while `isFree` is false.
  const field = { editable: isFree, placeholderTextColor: muted };
  // Cards count from one in two digits: place 0 shows 01 and place 9 shows 10. Test ids keep the
  // place from zero. The example replaces title, note and cards at once, whatever has been
  // written. `request.audience` is the key of the main button, so a change of audience mounts a
  // new button and nothing that the old one remembered carries over to other people.
  return (
    <Paper palette={palette} id="experiment-create-board">
      <SectionTextInput
        {...field}
        testID="experiment-title"
        accessibilityLabel={t('Название')}
        placeholder={t('С чем нужна помощь?')}
        value={draft.title}
        onChangeText={title => edit({ title })}
        maxLength={EXPERIMENT_TITLE_LIMIT}
        style={[helpStyles.title, styles.field, { color: ink }]}
      />
      <SectionTextInput
        {...field}
        multiline
        testID="experiment-note-input"
        accessibilityLabel={t('Записка')}
        placeholder={t('Что случилось и что уже попробовали?')}
        value={draft.note}
        onChangeText={note => edit({ note })}
        maxLength={EXPERIMENT_NOTE_LIMIT}
        style={[styles.field, { color: ink }]}
      />
      <View style={helpStyles.chips}>
        {items.map((item, place) => (
          <View
            // biome-ignore lint/suspicious/noArrayIndexKey: what is written goes from field to field, the fields stay
            key={place}
            style={[styles.item, { backgroundColor: tint(palette, place), borderColor: palette.line }]}
          >
            <View style={helpStyles.row}>
              <SectionText style={[helpStyles.small, helpStyles.grown, { color: muted }]}>
                {`${String(place + 1).padStart(2, '0')} ✦`}
              </SectionText>
              {items.length > 1 && (
                <Pressable
                  testID={`experiment-remove-${place}`}
                  accessibilityRole="button"
                  accessibilityLabel={`${t('Убрать')} ${place + 1}`}
                  disabled={!isFree}
                  hitSlop={10}
                  onPress={() => edit({ items: items.toSpliced(place, 1) })}
                >
                  <SectionText style={{ color: ink }}>×</SectionText>
                </Pressable>
              )}
            </View>
            <SectionTextInput
              {...field}
              multiline
              testID={`experiment-item-${place}`}
              accessibilityLabel={`${t('Пункт')} ${place + 1}`}
              placeholder={t('Что важно для решения')}
              value={item}
              onChangeText={text => edit({ items: items.with(place, text) })}
              maxLength={EXPERIMENT_ITEM_LIMIT}
              style={[styles.field, { color: ink }]}
            />
          </View>
        ))}
      </View>
      <View style={helpStyles.chips}>
        {items.length < EXPERIMENT_MAX_ITEMS && (
          <WarmButton
            palette={palette}
            request={request}
            id="experiment-add-item"
            label={`+ ${t('Ещё карточка')}`}
            onPress={() => edit({ items: [...items, ''] })}
          />
        )}
        <WarmButton
          palette={palette}
          request={request}
          id="experiment-example"
          label={`✦ ${t('Попробовать пример')}`}
          onPress={() =>
            edit({
              title: t('Помогите настроить роутер'),
              note: t('Интернет пропал. Перезагрузка пока не помогла.'),
              items: [t('Нужно около пяти минут'), t('Можно объяснить в чате или созвониться')],
            })
          }
        />
      </View>
      <SectionText style={{ color: muted }}>{t('Вместе с вами')}</SectionText>
      <View style={helpStyles.chips}>
        {people.map(({ publicKey, name }, place) => (
          <Chip key={publicKey} palette={palette} place={place} label={publicKey === own ? t('Вы') : name} />
        ))}
      </View>
      <WarmButton
        key={request.audience}
        isMain
        palette={palette}
        request={request}
        id="experiment-create"
        label={`${t('Отправить в чат')} ↗`}
        disabled={!canPublish}
        onPress={publish}
      />
    </Paper>
  );
}

/**
 * Two cards of 44% fit side by side with 12% left for gaps and a third would need 132%; `flexGrow`
 * shares out what is left over. The 36 of a field is a fixed minimum that does not go through
 * `uiSize`. `textAlignVertical` makes Android begin the text at the top of a tall field.
 */
const styles = StyleSheet.create({
  item: {
    flexGrow: 1,
    flexBasis: '44%',
    gap: uiSize(4),
    padding: uiSize(10),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(14),
  },
  field: { padding: 0, minHeight: 36, textAlignVertical: 'top' },
});
