/*
 * Shows either the start page of a photo question or, while an audience is being edited, the
 * recipient editor in the same panel. The selection belongs to the parent: ids come in through
 * `selected`, are matched with the writable choices, and go back through `onChange` when the
 * editor applies them. The kind of audience is not stored but worked out from those recipients,
 * with one remembered flag for a case that they cannot tell. Opening an audience, cancelling,
 * going back and applying all work by changing `edited`.
 */
import { type ReactNode, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { TogetherSource } from '../../recipients/sources';
import { PhotoPointError } from '../draft/notices';
import { usePhotoPointLook } from '../look/appearance';
import { photoPointArt, StretchedArt } from '../look/art';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, PhotoPointChoice, PhotoPointPanel } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { usePhotoPointBack } from '../look/surface';
import { PhotoPointStationery } from '../look/texture';
import type { Audience, LobbyLook } from '../looks/page-looks';
import { countedRecipients } from '../texts/counts.words';
import { audiences, photoOfSource } from './audiences';
import { Example } from './example';
import { PhotoPointLobbyHeading } from './heading';
import { RecipientEditor } from './recipient-editor';

export type PhotoPointLobbyProps = {
  title: string;
  choices: readonly TogetherSource[];
  /** Their ids. */
  selected: readonly string[];
  /**
   * Gets the whole new selection and not a change to it; an empty array clears it.
   */
  onChange: (ids: string[]) => void;
  disabled: boolean;
  /** A room for those who were chosen is being made. */
  pending: boolean;
  error: string;
  /**
   * Decided by the parent. The lobby does not compare it with the recipients it shows.
   */
  canNext: boolean;
  onNext: () => void;
  children?: ReactNode;
};

/** Where people choose who sees a photo, and can try how it works. */
export function PhotoPointLobby(props: PhotoPointLobbyProps) {
  const { choices, selected, onChange, disabled, pending, error, canNext, onNext, children } = props;
  const { lobby, sheet, ink, titleFont } = usePhotoPointLook();
  // While undefined, the start page is shown. Setting it back unmounts the editor, and a draft
  // that was not applied goes with it.
  const [edited, edit] = useState<Audience>();
  /** One contact was chosen among “several”: it stays that. */
  const [isMany, setMany] = useState(false);
  const [hasExample, setExample] = useState(false);

  // Choices that are not writable still reach the editor, which lists them as disabled, but they
  // cannot be recipients.
  const writable = choices.filter(choice => choice.writable);
  // Keeps the order of `selected` and drops ids that are gone or no longer writable: of a, x, b
  // with x read-only, a and b remain. These are the same objects as in `choices`, which the editor
  // relies on when it compares them.
  const recipients = selected.flatMap(chosen => writable.find(choice => choice.id === chosen) ?? []);
  // The first recipient decides whether this is a group, before the number or the flag is looked
  // at. Two contacts give `many`; one contact gives `many` if it was applied from that editor, and
  // otherwise `one`. With no recipients no audience is marked, whatever the flag says.
  const audience: Audience | undefined = !recipients.length
    ? undefined
    : recipients[0]!.chat.summary
      ? 'group'
      : recipients.length > 1 || isMany
        ? 'many'
        : 'one';
  // Also closes the example, so it is not open when people come back. The summary opens the
  // current audience here; with none it takes `many` if a contact can be written to, and otherwise
  // `group`.
  const open = (next: Audience) => {
    setExample(false);
    edit(next);
  };
  // Leaves the selection and `isMany` as they were, as the cancel button does. The result `true`
  // is for the back handling that calls it.
  const closeEditor = useSteadyHandler(() => {
    edit(undefined);
    return true;
  });
  // A handler is given only while the editor is open; on the start page this passes undefined.
  usePhotoPointBack(edited && closeEditor);
  // The flag is set on every apply, so choosing one person under `one` takes back an earlier
  // `many`. Ids are checked against the choices of this render, and those that cannot be written
  // to are left out before the parent hears of them.
  const apply = (ids: readonly string[]) => {
    setMany(edited === 'many');
    edit(undefined);
    onChange(ids.filter(each => writable.some(choice => choice.id === each)));
  };
  // These two switch off audiences that would have nobody to choose: `group` needs a writable
  // group, while `one` and `many` both need a writable contact.
  const hasContact = writable.some(({ chat }) => !chat.summary);
  const hasGroup = writable.some(({ chat }) => chat.summary);
  // The editor gets the plain page title without an intro. On the start page a look may put its
  // own title in place of it.
  const heading = edited ? (
    <PhotoPointLobbyHeading title={props.title} />
  ) : (
    <PhotoPointLobbyHeading title={lobby.title ? t(lobby.title) : props.title} subtitle={t(lobby.intro)} />
  );
  // A strip stands above the panel; the other headings are drawn inside it, after the stationery.
  // The same element is used in either place, so exactly one of the two conditions below must
  // hold.
  const isHeadingAbove = lobby.heading === 'strip';
  return (
    <View testID="photo-point-lobby" style={styles.fill}>
      <ServiceScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.page, { paddingLeft: uiSize(SIDE + lobby.binding) }]}
      >
        {lobby.sign && <Sign {...lobby.sign} />}
        {isHeadingAbove && heading}
        <PhotoPointPanel style={[styles.panel, sheet && styles.sheet]}>
          <PhotoPointStationery>
            {!edited && sheet?.lobby}
            {edited === 'many' && sheet?.list}
          </PhotoPointStationery>
          {!isHeadingAbove && heading}
          {edited ? (
            <RecipientEditor
              key={edited}
              audience={edited}
              choices={choices}
              recipients={recipients}
              disabled={disabled}
              onApply={apply}
              onCancel={() => edit(undefined)}
            />
          ) : (
            <>
              <View style={styles.row}>
                <SectionText
                  accessibilityRole="header"
                  style={[styles.question, { color: ink, fontFamily: titleFont }]}
                >
                  {t(lobby.question)}
                </SectionText>
                <PhotoPointButton
                  id="photo-point-example"
                  label={t(hasExample ? 'Уменьшить' : 'Посмотреть пример')}
                  isExpanded={hasExample}
                  onPress={() => setExample(!hasExample)}
                >
                  <SectionText style={[styles.help, { color: ink }]}>?</SectionText>
                </PhotoPointButton>
              </View>
              {hasExample && <Example />}
              {(Object.keys(audiences) as Audience[]).map(each => (
                <PhotoPointChoice
                  key={each}
                  id={`photo-point-audience-${each}`}
                  label={t(audiences[each].label)}
                  hint={t(lobby.hints[each])}
                  icon={audiences[each].icon}
                  selected={each === audience}
                  hasRing={lobby.hasRings}
                  disabled={disabled || !(each === 'group' ? hasGroup : hasContact)}
                  run={() => open(each)}
                />
              ))}
              {choices.length > 0 ? (
                <Summary
                  recipients={recipients}
                  disabled={disabled || !writable.length}
                  onPress={() => open(audience ?? (hasContact ? 'many' : 'group'))}
                />
              ) : (
                <SectionText style={{ color: ink }}>{t('Здесь появятся доступные контакты и чаты.')}</SectionText>
              )}
              <PhotoPointAction
                id="photo-point-next"
                label={t(pending ? 'Подготавливаем обсуждение…' : 'Далее')}
                primary
                disabled={disabled || !canNext}
                run={onNext}
              />
            </>
          )}
          <PhotoPointError id="photo-point-lobby-error" text={error} />
        </PhotoPointPanel>
        {children}
      </ServiceScrollView>
    </View>
  );
}

/**
 * The stretched picture comes first so that the object and the words are drawn over it.
 */
function Sign({ says, ink, art, object }: NonNullable<LobbyLook['sign']>) {
  return (
    <View style={styles.sign}>
      <StretchedArt name={art} />
      <Image source={photoPointArt(object)} style={styles.object} />
      <SectionText style={[styles.name, { color: ink }]}>{t(says)}</SectionText>
    </View>
  );
}

type SummaryProps = { recipients: readonly TogetherSource[]; disabled: boolean; onPress: () => void };

/** Who has been chosen. */
function Summary({ recipients, disabled, onPress }: SummaryProps) {
  const { ink, muted } = usePhotoPointLook();
  const count = countedRecipients(language(), recipients.length);
  // One recipient is shown by name, several by their count, and none by a prompt. At most three
  // avatars go before the text, so five recipients give three avatars and a count of five.
  const text = recipients.length === 1 ? recipients[0]!.name : recipients.length ? count : t('Выберите получателей');
  return (
    <PhotoPointButton
      id="photo-point-selection-summary"
      label={recipients.length ? `${t('Изменить')} · ${text}` : text}
      disabled={disabled}
      onPress={onPress}
      style={styles.summary}
    >
      {recipients.slice(0, 3).map(source => (
        <Avatar key={source.id} name={source.name} photo={photoOfSource(source)} size={uiSize(38)} />
      ))}
      <SectionText numberOfLines={2} style={[styles.names, { color: ink }]}>
        {text}
      </SectionText>
      <PhotoPointIcon name="chevron" size={18} color={muted} />
    </PhotoPointButton>
  );
}

/**
 * Must stay above `styles`, which reads it while the module loads. The page adds the binding of
 * the look to it on the left only: a binding of 10 would give `uiSize(22)` there and `uiSize(12)`
 * on the other sides.
 */
const SIDE = 12;

const styles = StyleSheet.create({
  fill: { flex: 1 },
  page: { flexGrow: 1, gap: uiSize(12), padding: uiSize(SIDE) },
  panel: { gap: uiSize(12) },
  sheet: { flexGrow: 1, padding: uiSize(14), paddingBottom: uiSize(60) },
  sign: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: uiSize(6),
    minWidth: uiSize(160),
    minHeight: uiSize(42),
    marginLeft: '17%',
    paddingTop: uiSize(4),
    paddingHorizontal: uiSize(12),
  },
  object: { width: uiSize(28), height: uiSize(28) },
  name: { fontSize: uiSize(16), fontWeight: '800' },
  row: { flexDirection: 'row', alignItems: 'center' },
  question: { flex: 1, fontSize: uiSize(19), fontWeight: '800' },
  help: { fontSize: uiSize(21), fontWeight: '800' },
  summary: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8), minHeight: uiSize(54) },
  names: { flex: 1, fontSize: uiSize(16) },
});
