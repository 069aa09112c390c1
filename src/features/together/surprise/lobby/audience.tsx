import { useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { EXPERIMENT_MAX_PARTICIPANTS } from '@/model/activities/experiment/packet';
import { Avatar } from '@/ui/kit/people/avatar';
import type { TogetherSource } from '../../recipients/sources';
import { RolesCard, RolesLabel, RolesSheet } from '../look/cards';
import { RolesSearch } from '../look/fields';
import { RolesGlyph } from '../look/glyph';
import { RolesArt } from '../look/pictures';
import { RolesRow } from '../look/row';
import { useRolesSkin } from '../look/skin';
import { memberCount } from '../member-count.words';
import { chosenOf, isGroup, LobbyPage, type LobbyView, NextButton } from './lobby-page';

const intros = {
  workshop: 'Выберите группу или людей, где всем будет видно событие.',
  theatre: 'Договоритесь о событии и разделите дела с близкими.',
  garden: 'Договоритесь о событии и разберите дела вместе.',
  print: 'Договоритесь о событии, разделите дела и будьте в курсе вместе.',
};

/** The first page: one group, or people one by one. */
export function ChooseAudience(view: LobbyView) {
  const { choices, selectedIds, onSelect, busy, go } = view;
  const language = useLanguage();
  const { id: look, px, layout } = useRolesSkin();
  const groups = choices.filter(isGroup);
  const hasGroup = chosenOf(view).some(isGroup);
  const hasPeople = selectedIds.length > 0 && !hasGroup;
  const isWorkshop = look === 'workshop';
  const isPrint = look === 'print';
  const spare = isWorkshop ? 0 : Math.min(px(22), layout.extraHeight / (groups.length + 5));
  const grown = { paddingVertical: px(4) + spare / 2 };
  const canChoose = ({ writable, participants }: TogetherSource) =>
    writable && participants.length <= EXPERIMENT_MAX_PARTICIPANTS;

  const rows = groups.map((group, place) => {
    const { id, name, participants } = group;
    const isChosen = selectedIds.includes(id);
    const count = memberCount(language, participants.length);
    return (
      <RolesRow
        key={id}
        id={`together-recipient-${id}`}
        variant="audience"
        selectionMode="radio"
        title={isPrint ? `${name} · ${count}` : name}
        detail={isPrint ? '' : count}
        leading={<GroupThumb source={group} place={place} isChosen={isChosen} />}
        trailing={<RolesGlyph kind={isChosen ? 'selected' : 'empty'} />}
        selected={isChosen}
        disabled={busy || !canChoose(group)}
        onPress={() => onSelect([id])}
        style={grown}
      />
    );
  });
  const people = (
    <RolesRow
      id="roles-choose-people"
      variant="audience"
      title={t('Выбрать людей')}
      detail={isWorkshop ? t('Из контактов Rivu') : ''}
      leading={
        look === 'theatre' ? (
          <RolesArt folder="roles-surfaces" kind="person" width={51} height={51} resizeMode="contain" />
        ) : isWorkshop ? (
          <RolesArt folder="roles-surfaces" kind="sample3" width={84} height={60} />
        ) : (
          <RolesGlyph kind="group" />
        )
      }
      trailing={<RolesGlyph kind={isPrint ? (hasPeople ? 'selected' : 'empty') : 'next'} />}
      selected={hasPeople}
      disabled={busy}
      onPress={() => {
        if (hasGroup) onSelect([]);
        go('people');
      }}
      style={grown}
    />
  );
  const next = <NextButton {...view} to="review" isFirst />;
  return (
    <LobbyPage
      error={view.error}
      scene="audience"
      title={t('Сговорились')}
      detail={t(intros[look])}
      footer={isWorkshop ? next : undefined}
    >
      {isPrint ? (
        <>
          <RolesLabel bold>{t('Кто увидит событие?')}</RolesLabel>
          <RolesRow
            variant="audience"
            selectionMode="radio"
            title={t('Целая группа')}
            leading={<RolesGlyph kind="group" />}
            trailing={<RolesGlyph kind={hasPeople ? 'empty' : 'selected'} />}
            selected={!hasPeople}
            disabled={busy || !groups.some(canChoose)}
            onPress={() => hasPeople && onSelect([])}
            style={grown}
          />
          {people}
          {rows}
        </>
      ) : (
        <RolesCard kind="panel">
          {look === 'garden' && (
            <>
              <RolesLabel bold>{t('Выберите группу или людей')}</RolesLabel>
              <RolesLabel small>{t('Все участники увидят событие и его дела.')}</RolesLabel>
            </>
          )}
          {look === 'theatre' && <RolesLabel bold>{t('Выберите группу или людей, где все увидят событие')}</RolesLabel>}
          {rows}
          {people}
        </RolesCard>
      )}
      {!isWorkshop && next}
    </LobbyPage>
  );
}

type GroupThumbProps = { source: TogetherSource; place: number; isChosen: boolean };

function GroupThumb({ source: { chat }, place, isChosen }: GroupThumbProps) {
  const { id, px } = useRolesSkin();
  const [width, height] = id === 'workshop' ? [84, 60] : id === 'print' ? [49, 32] : [51, 51];
  const photo = chat.summary?.photo;
  if (photo) {
    const radius = px(id === 'theatre' ? 30 : 10);
    return <Image source={{ uri: photo }} style={{ width: px(width!), height: px(height!), borderRadius: radius }} />;
  }
  if (id === 'print') return <RolesGlyph kind="group" />;
  const kind = {
    workshop: `sample${place % 3}`,
    theatre: isChosen ? 'groupGold' : 'groupInk',
    garden: `sample${place % 2}`,
  }[id];
  return <RolesArt folder="roles-surfaces" kind={kind} width={width} height={height} resizeMode="stretch" />;
}

/** Contacts, of whom several can be chosen. */
export function ChoosePeople(view: LobbyView) {
  const { choices, selectedIds, onSelect, busy } = view;
  const { id: look } = useRolesSkin();
  const [search, setSearch] = useState('');
  const wanted = search.trim().toLowerCase();
  const found = choices.filter(source => !isGroup(source) && source.name.toLowerCase().includes(wanted));
  // The user is one of the participants.
  const isFull = selectedIds.length >= EXPERIMENT_MAX_PARTICIPANTS - 1;
  const rows = found.map(({ id, name, chat, participants, writable }) => {
    const isChosen = selectedIds.includes(id);
    return (
      <RolesRow
        key={id}
        id={`together-recipient-${id}`}
        variant="contact"
        selectionMode="checkbox"
        title={name}
        leading={
          <Avatar name={name} photo={participants.find(({ publicKey }) => publicKey === chat.peer)?.photo} size={40} />
        }
        trailing={<RolesGlyph kind={isChosen ? 'checkedBox' : 'emptyBox'} />}
        selected={isChosen}
        disabled={busy || !writable || (isFull && !isChosen)}
        onPress={() => onSelect(isChosen ? selectedIds.filter(each => each !== id) : [...selectedIds, id])}
      />
    );
  });
  const list = rows.length ? rows : <RolesLabel>{t('Никого не нашли')}</RolesLabel>;
  const field = <RolesSearch label={t('Найти участника')} value={search} onChangeText={setSearch} />;
  const privacy = <RolesLabel small>{t('Для сюрприза оставьте получателя вне списка')}</RolesLabel>;
  const next = <NextButton {...view} to="review" />;
  return (
    <LobbyPage error={view.error} scene="people" title={t('Выбрать людей')}>
      {look === 'theatre' ? (
        <RolesSheet>
          {field}
          {list}
          <View style={styles.free} />
          {privacy}
          {next}
        </RolesSheet>
      ) : look === 'print' ? (
        <>
          {privacy}
          {field}
          <RolesCard>{list}</RolesCard>
          {next}
        </>
      ) : (
        <>
          {field}
          <RolesCard kind={look === 'workshop' ? 'panel' : 'tile'}>{list}</RolesCard>
          {look === 'garden' && <View style={styles.free} />}
          <RolesCard style={look === 'workshop' && styles.row}>
            {look === 'workshop' && <RolesArt kind="detail" width={88} height={56} />}
            <View style={styles.words}>{privacy}</View>
          </RolesCard>
          {next}
        </>
      )}
    </LobbyPage>
  );
}

const styles = StyleSheet.create({
  free: { flexGrow: 1 },
  row: { flexDirection: 'row', alignItems: 'center' },
  words: { flexShrink: 1 },
});
