/*
 * Builds the settings window of a group and holds the state its sections share: the unsaved
 * profile, the contacts being added, the pending question and the opened member. Sections don't
 * carry out risky changes themselves; they hand over a confirmation, which is shown as a question
 * and run from here. Changes pass through one task runner, so a single busy flag and a single
 * error line serve the window. While a question or the contact picker is shown, the sections stay
 * mounted but hidden; a member's details replace the window altogether.
 */
import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canManageGroup } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { sizeOfFiles } from '@/screens/contact/files/chat-files';
import { ChatFilesButton } from '@/screens/contact/files/files-button';
import { useChatFiles } from '@/screens/contact/files/use-file-archive';
import { Button } from '@/ui/kit/controls/button';
import { ThemedSwitch } from '@/ui/kit/controls/themed-switch';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { colors } from '@/ui/theme/themed-styles';
import { useShownPeople } from '../chat/people';
import { GroupContactDetails } from '../members/member-details';
import { GroupContactPicker } from '../window/contact-picker';
import { GroupWindow } from '../window/group-window';
import type { Confirmation } from './confirmations';
import { GroupFileArchive } from './file-archive';
import { LeavingActions } from './leaving-actions';
import { MembersCard } from './members-card';
import { useGroupPresence } from './presence';
import { GroupProfileCard, type ProfileDraft } from './profile-card';
import { settingsLooks } from './settings-action';

export type GroupSettingsProps = {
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

/**
 * Shared constants, so that without a conversation the selector below returns the same references
 * each time instead of new empty collections.
 */
const noMessages: readonly GroupMessage[] = [];
const noKeys: ReadonlySet<string> = new Set();

/** Everything about a group: its looks, its files and its members. */
export function GroupSettings(props: GroupSettingsProps) {
  const { groupId } = props;
  // Nothing is drawn once the hub or the group is gone, for example after the user has left. The
  // conversation alone may be undefined while the group is there.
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

/**
 * Hub and group are certain here, since GroupSettings has checked them; only the conversation must
 * still be tested before use.
 */
type SettingsProps = GroupSettingsProps & { hub: GroupHub; group: Group; chat: GroupConversation | undefined };

function Settings(props: SettingsProps) {
  const { hub, group, onClose, onExit } = props;
  const { id, members, muted = false } = group;
  const [error, say] = useNotice();
  const { isBusy, run: runTask } = useTask();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  /** The contacts that are to be added, while they are chosen. */
  const [adding, setAdding] = useState<readonly Contact[]>();
  // Holds just the fields that were edited. A draft with a new title is laid over the group, so
  // the description still follows what others change meanwhile.
  const [draft, setDraft] = useState<ProfileDraft>({});
  const [isArchiveOpen, setArchiveOpen] = useState(false);
  const [shownMember, setShownMember] = useState<string>();
  const { title, description } = { ...group, ...draft };
  const online = useGroupPresence(hub, id);
  const shown = useShownPeople(group);
  // An empty name falls back to the label for a former member too, which also covers authors of
  // files who are no longer in the group.
  const nameOf = (publicKey: string) => shown[publicKey]?.name || t('Бывший участник');

  const isAdmin = canManageGroup(group, hub.publicKey);
  // Invited people don't count, whatever becomes of them: one administrator and two invitations
  // still make a sole administrator. With two administrators it is false for both.
  const isSoleAdmin = isAdmin && members.filter(({ role }) => role === 'admin').length === 1;
  // Others than administrators get an empty list, so neither the members card nor its count shows
  // them the invitations.
  const pending = (isAdmin && group.pendingMembers) || [];
  // Everybody who is in or invited. The picker excludes them, and they drop out of the choice as
  // well: if A and B are chosen and B joins meanwhile, only A is left to add. An undefined choice
  // means that the picker is closed, an empty one that it is open with nobody chosen.
  const there = [...members, ...pending].map(({ publicKey }) => publicKey);
  // Another administrator may have been quicker.
  const added = isAdmin ? adding?.filter(({ publicKey }) => !there.includes(publicKey)) : undefined;
  // Whoever is no administrator any more can't save what they were writing, and doesn't see it.
  const isProfileWritten = title.trim() !== group.title.trim() || description.trim() !== group.description.trim();
  // Both sides are trimmed, so a space typed after the title is no unsaved work. Chosen contacts
  // count as such even when the profile is untouched.
  const isWritten = isAdmin && (isProfileWritten || !!added?.length);
  useBegunWork(isWritten);
  /** The one way out of this window, wherever that leads. */
  const leave = (go: () => void = () => {}) => {
    const close = () => {
      onClose();
      go();
    };
    // With unsaved work the window closes, and go runs, only after the user agrees to discard it.
    // Otherwise both happen at once.
    if (isWritten) askToDiscard(close);
    else close();
  };

  // The question is cleared only after the change has succeeded. When it fails, the question stays
  // on screen beside the error, and the user can confirm again or cancel.
  const run = (change: () => Promise<unknown>) =>
    runTask(async () => {
      await change();
      setConfirmation(undefined);
    }, say);
  // The choice is emptied after the hub has accepted it, which closes the picker. After a failure
  // the same people are still selected.
  const add = (people: readonly Contact[]) =>
    run(async () => {
      await hub.add(id, people);
      setAdding(undefined);
    });

  const closeMember = () => setShownMember(undefined);
  // This return has to stay below all the hooks, which must run in the same order on every render.
  // The sections are unmounted here, so the draft survives only because it is kept in this
  // component and not in the profile card.
  if (shownMember !== undefined) {
    return (
      <GroupContactDetails
        key={shownMember}
        hub={hub}
        groupId={id}
        publicKey={shownMember}
        name={nameOf(shownMember)}
        onClose={closeMember}
        // What is half written here stays, until its author agrees to leave it.
        onNavigate={isWritten ? closeMember : onClose}
        onError={isWritten ? say : props.onError}
      />
    );
  }

  // What the members card and the ways out have in common. Their ask merely stores the
  // confirmation; nothing is changed until the user confirms it.
  const shared = { hub, group, isAdmin, isSoleAdmin, isBusy, ask: setConfirmation };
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
      <Files
        chat={props.chat}
        nameOf={nameOf}
        isOpen={isArchiveOpen}
        onOpen={setArchiveOpen}
        onLocate={message => leave(() => props.onLocate(message))}
        onForward={chosen => leave(() => props.onForward(chosen))}
      />
      <View style={[settingsLooks.card, styles.line]}>
        <Icon name={muted ? 'speakerOff' : 'speaker'} size={22} color={colors.blue} />
        <SectionText aria-hidden style={[settingsLooks.heading, styles.wide]}>
          {t('Звук сообщений')}
        </SectionText>
        <ThemedSwitch
          label={t('Звук сообщений')}
          isOn={!muted}
          disabled={isBusy}
          onChange={() => void run(() => hub.setMuted(id, !muted))}
        />
      </View>
      <MembersCard
        {...shared}
        pending={pending}
        shown={shown}
        online={online}
        nameOf={nameOf}
        onOpen={setShownMember}
        onAdd={() => setAdding([])}
      />
      <SectionText style={settingsLooks.detail}>
        {t(
          'История и файлы хранятся на сервере {0} сут. и доступны на ваших устройствах. Новые участники видят только сообщения после приглашения.',
          [hub.retentionDays],
        )}
      </SectionText>
      <LeavingActions {...shared} onExit={onExit} />
    </>
  );

  return (
    <GroupWindow
      compact
      title={confirmation?.title ?? t(added ? 'Добавить участников' : 'Настройки чата')}
      busy={isBusy}
      onClose={() => {
        // Closing steps back one layer at a time: first the question, then the picker, then the
        // window. In the picker the user is asked only if somebody has been chosen.
        if (confirmation) setConfirmation(undefined);
        else if (added?.length) askToDiscard(() => setAdding(undefined));
        else if (added) setAdding(undefined);
        else leave();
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

/**
 * Whether the archive is open is kept by the parent, so it is still open after a visit to a
 * member's details.
 */
type FilesProps = Pick<SettingsProps, 'chat' | 'onLocate' | 'onForward'> & {
  nameOf: (publicKey: string) => string;
  isOpen: boolean;
  onOpen: (isOpen: boolean) => void;
};

/**
 * The button that sums up the files, with the archive unfolding under it. Without a conversation
 * it works on empty collections, and the archive isn't drawn even when isOpen is true.
 */
function Files({ chat, nameOf, isOpen, onOpen, onLocate, onForward }: FilesProps) {
  const { messages, removedFileKeys } = useGroups(() => ({
    messages: chat?.messages ?? noMessages,
    removedFileKeys: chat?.removedMediaKeys ?? noKeys,
  }));
  const files = useChatFiles({ messages, removedFileKeys });
  // The sum goes through all files, so it is made again only when the list itself changes.
  const bytes = useMemo(() => sizeOfFiles(files), [files]);
  return (
    <>
      <ChatFilesButton count={files.length} bytes={bytes} expanded={isOpen} onPress={() => onOpen(!isOpen)} />
      {isOpen && chat && (
        <GroupFileArchive chat={chat} files={files} nameOf={nameOf} onLocate={onLocate} onForward={onForward} />
      )}
    </>
  );
}

type QuestionProps = { confirmation: Confirmation; isBusy: boolean; onConfirm: () => void; onCancel: () => void };

/**
 * Puts a confirmation to the user without running it. Both buttons are off while busy, so a change
 * can't be started twice and its question can't be cancelled under it.
 */
function Question({ confirmation: { detail, isDangerous }, isBusy, onConfirm, onCancel }: QuestionProps) {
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
