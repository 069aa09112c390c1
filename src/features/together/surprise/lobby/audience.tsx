/*
 * Builds the page on which the user picks one whole group or leaves for the page with single
 * people. It stores nothing itself: the state of the rows is derived from `selectedIds` on each
 * render, and a press reports a complete new list through `onSelect`. The rows are made first as
 * named parts, then given to RolesParts together with the look's `pages.audience`. A group and
 * single people exclude one another, since pressing a group replaces the whole list and going on
 * to people drops a chosen group.
 */
import { Image } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { EXPERIMENT_MAX_PARTICIPANTS } from '@/model/activities/experiment/packet';
import type { TogetherSource } from '../../recipients/sources';
import { RolesLabel } from '../look/cards';
import { ChoiceSign, RolesGlyph } from '../look/glyph';
import { partAtEnd, RolesParts } from '../look/parts';
import { PeoplePicture } from '../look/people-picture';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { memberCount } from '../member-count.words';
import { chosenOf, isGroup, LobbyPage, type LobbyView, NextButton } from './lobby-page';

/** The first page: one group, or people one by one. */
export function ChooseAudience(view: LobbyView) {
  const { choices, selectedIds, onSelect, busy, go } = view;
  const { audience, pages, px, layout } = useRolesLook();
  const { intro, question, note, people } = audience;
  const groups = choices.filter(isGroup);
  const hasGroup = chosenOf(view).some(isGroup);
  // A selection without a group counts as people. An empty one doesn't, so the row for a whole
  // group then shows as chosen. An id that matches none of the choices still counts here, because
  // only `chosenOf` looks the ids up.
  const hasPeople = selectedIds.length > 0 && !hasGroup;
  const end = partAtEnd(pages.audience);
  // The rows lead down to the button, unless that stays at the end of the screen.
  const spare = end ? 0 : Math.min(px(22), layout.extraHeight / (groups.length + 5));
  // Half of the spare height goes above the content of a row and half below. With two groups and
  // an extra height of 70, each row grows by 70 / 7 = 10, as long as px(22) is more than that.
  const row = { variant: 'audience', style: { paddingVertical: px(4) + spare / 2 } } as const;
  // The user is among the participants, so the limit counts them too.
  const canChoose = ({ writable, participants }: TogetherSource) =>
    writable && participants.length <= EXPERIMENT_MAX_PARTICIPANTS;

  // The keys are the names by which the look refers to the parts. The part that `end` names is
  // handed to the page as its footer.
  const parts = {
    question: (
      <>
        {question && <RolesLabel bold>{t(question)}</RolesLabel>}
        {note && <RolesLabel small>{t(note)}</RolesLabel>}
      </>
    ),
    group: (
      <RolesRow
        {...row}
        selectionMode="radio"
        title={t('Целая группа')}
        leading={<RolesGlyph kind="group" />}
        trailing={<ChoiceSign isChosen={!hasPeople} />}
        selected={!hasPeople}
        disabled={busy || !groups.some(canChoose)}
        onPress={() => hasPeople && onSelect([])}
      />
    ),
    groups: groups.map((group, place) => {
      const { id, name, participants } = group;
      const isChosen = selectedIds.includes(id);
      // The number includes the user, as they are one of the participants.
      const count = memberCount(language(), participants.length);
      return (
        <RolesRow
          {...row}
          key={id}
          id={`together-recipient-${id}`}
          selectionMode="radio"
          {...(audience.groups.isCountInTitle ? { title: `${name} · ${count}` } : { title: name, detail: count })}
          leading={<GroupPicture source={group} place={place} isChosen={isChosen} />}
          trailing={<ChoiceSign isChosen={isChosen} />}
          selected={isChosen}
          disabled={busy || !canChoose(group)}
          onPress={() => onSelect([id])}
        />
      );
    }),
    people: (
      <RolesRow
        {...row}
        id="roles-choose-people"
        title={t('Выбрать людей')}
        detail={people.detail && t(people.detail)}
        leading={<PeoplePicture kind={people.picture} size={audience.groups.size} resizeMode={people.fit} />}
        trailing={people.isChoice ? <ChoiceSign isChosen={hasPeople} /> : <RolesGlyph kind="next" />}
        selected={hasPeople}
        disabled={busy}
        onPress={() => {
          // People who were already chosen stay chosen; only a group is dropped. `go` still sees
          // the `selectedIds` of this render, so it remembers the group, and going back can
          // restore it.
          if (hasGroup) onSelect([]);
          go('people');
        }}
      />
    ),
    next: <NextButton {...view} to="review" isFirst />,
  };
  return (
    <LobbyPage
      error={view.error}
      scene="audience"
      title={t('Сговорились')}
      detail={t(intro)}
      footer={end && parts[end]}
    >
      <RolesParts page={pages.audience} parts={parts} />
    </LobbyPage>
  );
}

type GroupPictureProps = { source: TogetherSource; place: number; isChosen: boolean };

function GroupPicture({ source: { chat }, place, isChosen }: GroupPictureProps) {
  const { audience, px } = useRolesLook();
  const { pictures, chosen, size, radius } = audience.groups;
  const photo = chat.summary?.photo;
  if (photo) {
    const [width, height] = size;
    return <Image source={{ uri: photo }} style={{ width: px(width), height: px(height), borderRadius: px(radius) }} />;
  }
  // The pictures repeat when there are more groups than pictures: of three, the group at place 4
  // gets the one at index 1. A chosen group takes `chosen` instead, if the look has it.
  const kind = (isChosen && chosen) || pictures[place % pictures.length];
  return <PeoplePicture kind={kind} size={size} resizeMode="stretch" />;
}
