import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { canOpenGroup } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { normalizeNavigationQuery } from '@/model/contacts/contact-query';
import { type Group, groupTitle } from '@/model/messages/groups/group-record';
import { SearchField } from '@/ui/kit/controls/search-field';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { passingTaps } from '@/ui/kit/keyboard/passing-taps';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { RowList } from '@/ui/kit/pages/row-list';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { CreateGroup } from './create-group';
import { GroupRow } from './group-row';

type GroupListProps = {
  onOpen: (groupId: string) => void;
  /** Each higher number opens the window in which a group is made. */
  createRequest: number;
  listHeader?: ReactNode;
};

const NO_GROUPS: readonly Group[] = [];

/** The user's common chats, in the order in which something happened in them. */
export function GroupList({ onOpen, createRequest, listHeader }: GroupListProps) {
  const groups = useGroups(({ hub }) => hub?.groups) ?? NO_GROUPS;
  const error = useGroups(state => state.error);
  const [query, setQuery] = useState('');
  const [closedRequest, setClosedRequest] = useState(createRequest);
  const open = useSteadyHandler(onOpen);
  const listed = useGroups(({ hub }) =>
    hub?.groups
      .filter(group => canOpenGroup(group, hub.conversations.get(group.id)))
      .map(({ id }) => id)
      .join(),
  );
  const own = useGroups(({ hub }) => hub?.publicKey) ?? '';
  const openable = useMemo(() => groups.filter(({ id }) => listed?.includes(id)), [groups, listed]);
  const shown = useMemo(() => {
    const wanted = normalizeNavigationQuery(query);
    return openable.filter(group => normalizeNavigationQuery(groupTitle(group, own)).includes(wanted));
  }, [openable, query, own]);
  const isCreating = createRequest > closedRequest;
  const first = isCreating ? undefined : shown[0]?.id;
  const row = useCallback(
    ({ item }: { item: Group }) => <GroupRow group={item} onOpen={open} isExample={item.id === first} />,
    [open, first],
  );

  const header = (
    <View style={styles.head}>
      {listHeader}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
      {openable.length > 0 && (
        <SearchField
          label={t('Поиск общих чатов')}
          placeholder={t('Поиск общих чатов')}
          query={query}
          onChange={setQuery}
        />
      )}
      {shown.length === 0 && error === '' && <NoGroups isSearch={openable.length > 0} />}
    </View>
  );
  return (
    <View style={styles.body}>
      <RowList
        data={shown}
        keyExtractor={({ id }) => id}
        renderItem={row}
        estimatedItemSize={uiSize(72)}
        // Else it would open below its head, which is measured after the rows.
        maintainVisibleContentPosition={false}
        ListHeaderComponent={header}
        {...passingTaps}
        tabIndex={-1}
        style={styles.body}
      />
      {isCreating && <CreateGroup onCreated={open} onClose={() => setClosedRequest(createRequest)} />}
    </View>
  );
}

function NoGroups({ isSearch }: { isSearch: boolean }) {
  return (
    <View aria-live="polite" style={[styles.empty, !isSearch && styles.belowHint]}>
      <Icon name={isSearch ? 'search' : 'people'} size={54} color={colors.blue} />
      <SectionText style={[g.label, styles.centred]}>
        {isSearch ? t('Общие чаты не найдены.') : t('Здесь будут ваши общие чаты.')}
      </SectionText>
      {!isSearch && (
        <SectionText style={[g.body, styles.centred]}>{t('Нажмите «+» вверху, чтобы создать общий чат.')}</SectionText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  body: { flex: 1 },
  head: { gap: uiSize(12), paddingHorizontal: uiSize(18), paddingVertical: uiSize(12) },
  empty: { alignItems: 'center', gap: uiSize(10), paddingVertical: uiSize(64), paddingHorizontal: uiSize(16) },
  // The first hint lies above, and leads to the button that is spoken of.
  belowHint: { paddingTop: uiSize(160) },
  centred: { textAlign: 'center' },
});
