import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canManageGroup, canWriteGroup, groupLifecycleLabel } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { sizeOfFiles } from '@/screens/contact/files/chat-files';
import { ChatFilesButton } from '@/screens/contact/files/file-archive';
import { useChatFiles } from '@/screens/contact/files/use-file-archive';
import { Icon } from '@/ui/kit/icons/icon';
import { Button } from '@/ui/kit/pages/button';
import { g } from '@/ui/kit/pages/page-styles';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { ThemedSwitch } from '@/ui/kit/pages/themed-switch';
import { useNotice, useTask } from '@/ui/kit/pages/use-task';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { useShownPeople } from '../chat/people';
import { GroupContactDetails } from '../members/member-details';
import { GroupContactPicker } from '../window/contact-picker';
import { GroupWindow } from '../window/group-window';
import {
  type Confirmation,
  confirmClearing,
  confirmEnd,
  confirmLeaving,
  confirmRemoval,
  confirmRole,
} from './confirmations';
import { GroupFileArchive } from './file-archive';
import { GroupMemberRow, PendingMemberRow } from './member-row';
import { useGroupPresence } from './presence';
import { GroupProfileCard, type ProfileDraft } from './profile-card';
import { SettingsAction, settingsLooks } from './settings-action';

type GroupSettingsProps = {
  groupId: string;
  onClose: () => void;
  /** The user has left the group, or it is closed. */
  onExit: () => void;
  /** Both find this window closed. */
  onLocate: (message: GroupMessage) => void;
  onForward: (messages: readonly GroupMessage[]) => void;
  /** Says what went wrong after this window has closed, still to be translated. */
  onError: (text: string) => void;
};

const noMessages: readonly GroupMessage[] = [];
const noKeys: ReadonlySet<string> = new Set();

/** Everything about a group: its looks, its files and its members. */
export function GroupSettings(props: GroupSettingsProps) {
  const { groupId } = props;
  const { hub, group, chat } = useGroups(({ hub }) => ({
    hub,
    group: hub?.groups.find(({ id }) => id === groupId),
    chat: hub?.conversations.get(groupId),
  }));
  if (!hub || !group) return null;
  return (
    <SectionTypography enabled scale={1.2}>
      <Settings {...props} hub={hub} group={group} chat={chat} />
    </SectionTypography>
  );
}

type SettingsProps = GroupSettingsProps & { hub: GroupHub; group: Group; chat: GroupConversation | undefined };

function Settings(props: SettingsProps) {
  const { hub, group, onClose, onExit } = props;
  useLanguage();
  useThemePreference();
  const { id, members, muted = false, secureLifecycle } = group;
  const [error, say] = useNotice();
  const { isBusy, run: runTask } = useTask();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  /** The contacts that are to be added, while they are chosen. */
  const [adding, setAdding] = useState<readonly Contact[]>();
  const [draft, setDraft] = useState<ProfileDraft>({});
  const [isArchiveOpen, setArchiveOpen] = useState(false);
  const [shownMember, setShownMember] = useState<string>();
  const online = useGroupPresence(hub, id);
  const shown = useShownPeople(group);
  const nameOf = (publicKey: string) => shown[publicKey]?.name || t('Бывший участник');

  const canWrite = canWriteGroup(group);
  const isAdmin = canManageGroup(group, hub.publicKey);
  const isSoleAdmin = isAdmin && members.filter(({ role }) => role === 'admin').length === 1;
  const isClosing = secureLifecycle?.state === 'closing';
  const pending = (isAdmin && group.pendingMembers) || [];
  const there = [...members, ...pending].map(({ publicKey }) => publicKey);
  // Another administrator may have been quicker.
  const added = isAdmin ? adding?.filter(({ publicKey }) => !there.includes(publicKey)) : undefined;
  const ending = groupLifecycleLabel(group);

  const run = (change: () => Promise<unknown>) =>
    runTask(async () => {
      await change();
      setConfirmation(undefined);
    }, say);
  const add = (people: readonly Contact[]) =>
    run(async () => {
      await hub.add(id, people);
      setAdding(undefined);
    });
  const changeRole = useSteadyHandler((member: GroupMember) =>
    setConfirmation(confirmRole(hub, id, member, nameOf(member.publicKey))),
  );
  const remove = useSteadyHandler(({ publicKey }: GroupMember) =>
    setConfirmation(confirmRemoval(hub, group, publicKey, nameOf(publicKey))),
  );

  if (shownMember !== undefined) {
    return (
      <GroupContactDetails
        key={shownMember}
        hub={hub}
        groupId={id}
        publicKey={shownMember}
        name={nameOf(shownMember)}
        onClose={() => setShownMember(undefined)}
        onNavigate={onClose}
        onError={props.onError}
      />
    );
  }

  const sections = (
    <>
      <GroupProfileCard
        hub={hub}
        group={group}
        isAdmin={isAdmin}
        isBusy={isBusy}
        draft={draft}
        onDraft={setDraft}
        run={run}
        onError={say}
      />
      <Files {...props} nameOf={nameOf} isOpen={isArchiveOpen} onOpen={setArchiveOpen} />
      <View style={[settingsLooks.card, styles.line]}>
        <Icon name={muted ? 'speakerOff' : 'speaker'} size={22} color={colors.blue} />
        <SectionText style={[settingsLooks.heading, styles.wide]}>{t('Звук сообщений')}</SectionText>
        <ThemedSwitch
          label={t('Звук сообщений')}
          isOn={!muted}
          disabled={isBusy}
          onChange={() => void run(() => hub.setMuted(id, !muted))}
        />
      </View>
      <View style={settingsLooks.card}>
        <View style={styles.line}>
          <SectionText accessibilityRole="header" style={settingsLooks.heading}>
            {t('Участники')}
          </SectionText>
          <SectionText style={[settingsLooks.detail, styles.wide]}>{members.length + pending.length}</SectionText>
          {isAdmin && (
            <Button compact secondary icon="plus" disabled={isBusy} onPress={() => setAdding([])}>
              {t('Добавить')}
            </Button>
          )}
        </View>
        {members.map(member => {
          const { publicKey } = member;
          const isOwn = publicKey === hub.publicKey;
          return (
            <GroupMemberRow
              key={publicKey}
              member={member}
              shown={shown[publicKey]!}
              isOwn={isOwn}
              isOnline={!!online?.has(publicKey)}
              isBusy={isBusy}
              open={setShownMember}
              isRoleFixed={isOwn && isSoleAdmin}
              changeRole={isAdmin ? changeRole : undefined}
              remove={isAdmin && !isOwn ? remove : undefined}
            />
          );
        })}
        {pending.map(member => (
          <PendingMemberRow key={member.publicKey} member={member} />
        ))}
      </View>
      <SectionText style={settingsLooks.detail}>
        {t(
          'История и файлы хранятся на сервере {0} сут. и доступны на ваших устройствах. Новые участники видят только сообщения после вступления.',
          [hub.retentionDays],
        )}
      </SectionText>
      {isAdmin && (
        <View style={settingsLooks.card}>
          <SettingsAction
            danger
            icon="trash"
            label={t(secureLifecycle ? 'Закрыть чат для всех' : 'Удалить чат для всех')}
            disabled={isBusy}
            onPress={() => setConfirmation(confirmEnd(hub, group, onExit))}
          />
        </View>
      )}
      {isSoleAdmin && !secureLifecycle && (
        <SectionText style={settingsLooks.detail}>
          {t('Перед выходом назначьте другого администратора или удалите чат для всех.')}
        </SectionText>
      )}
      {ending && <SectionText style={settingsLooks.detail}>{t(ending)}</SectionText>}
      {isClosing && (
        <SectionText style={settingsLooks.detail}>
          {t(
            'Если права администратора изменились, можно выйти вместо закрытия. Устройство проверит текущие права; сохранённая переписка останется доступна.',
          )}
        </SectionText>
      )}
      <View style={styles.line}>
        <SettingsAction
          large
          icon="clearHistory"
          label={t('Очистить чат')}
          disabled={isBusy || !canWrite}
          onPress={() => setConfirmation(confirmClearing(hub, id))}
        />
        <SettingsAction
          large
          danger
          icon="exit"
          label={t('Выйти из чата')}
          disabled={isBusy || !(canWrite || isClosing) || (isSoleAdmin && !secureLifecycle)}
          onPress={() => setConfirmation(confirmLeaving(hub, group, onExit))}
        />
      </View>
    </>
  );

  return (
    <GroupWindow
      compact
      title={confirmation?.title ?? t(added ? 'Добавить участников' : 'Настройки чата')}
      busy={isBusy}
      onClose={() => {
        if (confirmation) setConfirmation(undefined);
        else if (added) setAdding(undefined);
        else onClose();
      }}
      failure={error}
      footer={
        !confirmation &&
        added && (
          <Button disabled={isBusy || !added.length} onPress={() => void add(added)}>
            {t('Добавить')}
          </Button>
        )
      }
    >
      {/* What was typed stays while something is asked. */}
      <View style={[styles.sections, (confirmation || added) && styles.hidden]}>{sections}</View>
      {confirmation ? (
        <Question
          confirmation={confirmation}
          isBusy={isBusy}
          onConfirm={() => void run(confirmation.run)}
          onCancel={() => setConfirmation(undefined)}
        />
      ) : (
        added && (
          <>
            <GroupContactPicker compact excluded={there} selected={added} onChange={setAdding} disabled={isBusy} />
            <SectionText style={g.small}>
              {t('Новые участники увидят сообщения, отправленные после добавления.')}
            </SectionText>
          </>
        )
      )}
    </GroupWindow>
  );
}

type FilesProps = SettingsProps & {
  nameOf: (publicKey: string) => string;
  isOpen: boolean;
  onOpen: (isOpen: boolean) => void;
};

function Files({ chat, nameOf, isOpen, onOpen, onClose, onLocate, onForward }: FilesProps) {
  const { messages, removedFileKeys } = useGroups(() => ({
    messages: chat?.messages ?? noMessages,
    removedFileKeys: chat?.removedMediaKeys ?? noKeys,
  }));
  const files = useChatFiles({ messages, removedFileKeys });
  const bytes = useMemo(() => sizeOfFiles(files), [files]);
  return (
    <>
      <ChatFilesButton count={files.length} bytes={bytes} expanded={isOpen} onPress={() => onOpen(!isOpen)} />
      {isOpen && chat && (
        <GroupFileArchive
          chat={chat}
          files={files}
          nameOf={nameOf}
          onLocate={message => {
            onClose();
            onLocate(message);
          }}
          onForward={chosen => {
            onClose();
            onForward(chosen);
          }}
        />
      )}
    </>
  );
}

type QuestionProps = { confirmation: Confirmation; isBusy: boolean; onConfirm: () => void; onCancel: () => void };

function Question({ confirmation: { detail, isDangerous }, isBusy, onConfirm, onCancel }: QuestionProps) {
  useLanguage();
  return (
    <View style={settingsLooks.card}>
      <SectionText style={g.body}>{detail}</SectionText>
      <Button compact secondary disabled={isBusy} onPress={onCancel}>
        {t('Отмена')}
      </Button>
      <Button compact danger={isDangerous} disabled={isBusy} onPress={onConfirm}>
        {t('Подтвердить')}
      </Button>
    </View>
  );
}

const styles = StyleSheet.create({
  sections: { gap: uiSize(12) },
  hidden: { display: 'none' },
  line: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  wide: { flex: 1 },
});
