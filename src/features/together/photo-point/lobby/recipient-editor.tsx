/*
 * Lets people pick recipients for one audience and hands the ids to `onApply`, or leaves through
 * `onCancel` with nothing changed. For `one` and `group` a single press applies at once. For
 * `many` there are two steps, a list to tick and then a review of those ticked, and only the
 * review applies them. The draft lives in this component, so whatever was not applied is lost when
 * it unmounts.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { toggleTogetherRecipient } from '../../recipients/recipients';
import type { TogetherSource } from '../../recipients/sources';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, Tick } from '../look/controls';
import { PhotoPointIcon, type PhotoPointIconName } from '../look/icon';
import type { Audience } from '../looks/page-looks';
import { audiences, photoOfSource } from './audiences';

/** A room has no more. */
const MOST = 99;

type RecipientEditorProps = {
  audience: Audience;
  choices: readonly TogetherSource[];
  recipients: readonly TogetherSource[];
  disabled: boolean;
  /**
   * The ids replace the earlier selection; an empty array clears it.
   */
  onApply: (ids: readonly string[]) => void;
  onCancel: () => void;
};

/** The contacts or the groups, of which one is chosen at once, and several are looked through once more. */
export function RecipientEditor(props: RecipientEditorProps) {
  const { audience, choices, recipients, disabled, onApply, onCancel } = props;
  const { lobby, ink, muted, titleFont } = usePhotoPointLook();
  const isGroup = audience === 'group';
  const isMany = audience === 'many';
  // `!!` makes the summary a boolean that can be compared. Both `one` and `many` get the contacts,
  // and `group` gets the chats with a summary, read-only ones included.
  const fitting = choices.filter(({ chat }) => !!chat.summary === isGroup);
  // `includes` compares objects and not ids, so `recipients` must hold the very objects of
  // `choices`. Recipients of the other kind drop out: a chosen group leaves this empty when
  // contacts are edited.
  const before = recipients.filter(choice => fitting.includes(choice)).map(choice => choice.id);
  // Read only on mount. Three contacts chosen earlier are all kept for `many`, but `one` starts
  // empty, as none of the three is the obvious one.
  const [draft, setDraft] = useState<readonly string[]>(isMany || before.length === 1 ? before : []);
  // With contacts chosen before, `many` opens at the review; in all other cases the list comes
  // first.
  const [isListing, list] = useState(!isMany || !before.length);
  // Worked out on each render, so a choice that disappears or turns read-only stops counting even
  // though its id is still in the draft. Use this and not `draft` for whatever is shown or
  // applied.
  const chosen = draft.filter(each => fitting.some(choice => choice.id === each && choice.writable));
  // The review shows only what is ticked, in the order of `choices`. Unticking a row there makes
  // it vanish; the edit button brings back the full list.
  const rows = isListing ? fitting : fitting.filter(choice => chosen.includes(choice.id));
  // Outside `many`, pressing the chosen row again applies an empty selection, and so clears it.
  const press = (choice: TogetherSource) => {
    // Toggling starts from `chosen`, which also clears ids that no longer count out of the draft.
    if (isMany) setDraft(toggleTogetherRecipient(chosen, choice.id));
    else onApply(chosen.includes(choice.id) ? [] : [choice.id]);
  };
  // At 99 ticked, rows without a tick are disabled, while ticked ones can still be pressed to make
  // room. The list cannot be finished with nothing ticked. The review can, if there were
  // recipients before: its button then offers to clear the selection and applies an empty array.
  return (
    <>
      <View style={styles.head}>
        <SectionText accessibilityRole="header" style={[styles.title, { color: ink, fontFamily: titleFont }]}>
          {t(isMany ? 'Кто увидит фото?' : audiences[audience].label)}
        </SectionText>
        {!isListing && (
          <PhotoPointButton id="photo-point-edit-contacts" label={t('Выберите получателей')} onPress={() => list(true)}>
            <SectionText style={[styles.edit, { color: ink }]}>{t('Изменить')}</SectionText>
          </PhotoPointButton>
        )}
        <PhotoPointButton id="photo-point-cancel-recipients" label={t('Отмена')} disabled={disabled} onPress={onCancel}>
          <SectionText style={[styles.cross, { color: ink }]}>×</SectionText>
        </PhotoPointButton>
      </View>
      {!isListing && lobby.review && <SectionText style={{ color: muted }}>{t(lobby.review)}</SectionText>}
      <View testID={isGroup ? 'together-group-choices' : 'together-contact-choices'} style={styles.list}>
        {rows.map(choice => (
          <Recipient
            key={choice.id}
            source={choice}
            isChosen={chosen.includes(choice.id)}
            isMany={isMany}
            disabled={disabled || !choice.writable || (isMany && !chosen.includes(choice.id) && chosen.length >= MOST)}
            onPress={() => press(choice)}
          />
        ))}
      </View>
      {isMany && isListing && (
        <PhotoPointAction
          id="photo-point-finish-edit-contacts"
          label={t('Готово')}
          primary
          disabled={disabled || !chosen.length}
          run={() => list(false)}
        />
      )}
      {isMany && !isListing && (
        <>
          <View testID="together-shared-audience-hint" style={styles.list}>
            <Fact icon="many" text={t('Карточка придёт каждому лично')} />
            <Fact icon="chat" text={`${t('Обсуждение общее')}. ${t('Все видят фото и комментарии.')}`} />
          </View>
          <PhotoPointAction
            id="photo-point-confirm-recipients"
            label={t(chosen.length ? 'Продолжить' : 'Снять выбор')}
            primary
            disabled={disabled || (!chosen.length && !recipients.length)}
            run={() => onApply(chosen)}
          />
        </>
      )}
    </>
  );
}

type RecipientProps = {
  source: TogetherSource;
  isChosen: boolean;
  isMany: boolean;
  disabled: boolean;
  onPress: () => void;
};

/**
 * The role follows the audience: a checkbox where several may be ticked, a radio button where one
 * is taken. The border and ground also show the choice, besides the tick at the end.
 */
function Recipient({ source, isChosen, isMany, disabled, onPress }: RecipientProps) {
  const { ink, accent, line, paper, selected } = usePhotoPointLook();
  return (
    <PhotoPointButton
      id={`together-recipient-${source.id}`}
      label={source.name}
      choice={isMany ? 'checkbox' : 'radio'}
      isSelected={isChosen}
      disabled={disabled}
      onPress={onPress}
      style={[styles.row, { borderColor: isChosen ? accent : line, backgroundColor: isChosen ? selected : paper }]}
    >
      <Avatar name={source.name} photo={photoOfSource(source)} size={uiSize(34)} />
      <SectionText numberOfLines={2} style={[styles.name, { color: ink }]}>
        {source.name}
      </SectionText>
      {isChosen && <Tick />}
    </PhotoPointButton>
  );
}

function Fact({ icon, text }: { icon: PhotoPointIconName; text: string }) {
  // A line of plain information with an icon; it cannot be pressed.
  const { ink, accent } = usePhotoPointLook();
  return (
    <View style={styles.fact}>
      <PhotoPointIcon name={icon} color={accent} />
      <SectionText style={[styles.name, { color: ink }]}>{text}</SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(6) },
  title: { flexGrow: 1, flexShrink: 1, fontSize: uiSize(19), fontWeight: '800' },
  cross: { fontSize: uiSize(24) },
  edit: { fontSize: uiSize(15), fontWeight: '600' },
  list: { gap: uiSize(8) },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(52),
    paddingHorizontal: uiSize(10),
    borderWidth: 1,
    borderRadius: uiSize(12),
  },
  name: { flex: 1, fontSize: uiSize(16) },
  fact: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: uiSize(36) },
});
