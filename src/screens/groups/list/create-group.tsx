import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAskingClose } from '@/ui/kit/windows/ask-to-discard';
import { GroupDescriptionInput, GroupTitleInput } from '../profile-inputs';
import { GroupContactPicker } from '../window/contact-picker';
import { GroupWindow } from '../window/group-window';

type CreateGroupProps = { onCreated: (groupId: string) => void; onClose: () => void };

/** Makes a common chat with some of the user's contacts. After a failure all that was typed is still there. */
export function CreateGroup({ onCreated, onClose }: CreateGroupProps) {
  const hub = useGroups(groups => groups.hub);
  const [title, setTitle] = useState('');
  const [description, setDescription] = useState('');
  const [members, setMembers] = useState<Contact[]>([]);
  const [error, say] = useNotice();
  const { isBusy, run } = useTask();
  const name = title.trim();
  const close = useAskingClose(name !== '' || description !== '' || members.length > 0, onClose);
  const create = () =>
    run(async () => {
      if (!hub) return;
      const people = members.map(({ publicKey, name }) => ({ publicKey, name }));
      const group = await hub.create(name, people, description.trim());
      onClose();
      onCreated(group.id);
    }, say);
  return (
    <GroupWindow
      compact
      title={t('Создать общий чат')}
      busy={isBusy}
      onClose={close}
      failure={error}
      footer={
        <Button disabled={isBusy || !hub || name === '' || members.length === 0} onPress={create}>
          {isBusy ? t('Создаём…') : t('Создать чат')}
        </Button>
      }
    >
      <View style={styles.head}>
        <Avatar name={name || t('Общий чат')} size={uiSize(52)} />
        <GroupTitleInput autoFocus editable={!isBusy} value={title} onChangeText={setTitle} style={styles.title} />
      </View>
      <GroupDescriptionInput editable={!isBusy} value={description} onChangeText={setDescription} />
      <SectionText accessibilityRole="header" style={g.label}>
        {t('Добавить участников')}
      </SectionText>
      <GroupContactPicker
        compact
        excluded={hub ? [hub.publicKey] : []}
        selected={members}
        onChange={setMembers}
        disabled={isBusy}
      />
      <SectionText style={g.small}>{t('Вы станете администратором чата.')}</SectionText>
    </GroupWindow>
  );
}

const styles = StyleSheet.create({
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  title: { flex: 1 },
});
