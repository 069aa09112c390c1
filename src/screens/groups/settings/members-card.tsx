/*
 * Lists the members of a group, followed by those invited, and gives administrators the means to
 * add, remove and promote. Neither a role nor a membership is changed here: the row's callback
 * builds a confirmation with the person's name and passes it to ask. The card decides per row
 * which tools are given, and the row only draws them.
 */
import { StyleSheet, View } from 'react-native';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { t } from '@/core/i18n/language';
import type { Group, GroupMember, PendingGroupMember } from '@/model/messages/groups/group-record';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { ShownPeople } from '../chat/people';
import { type Confirmation, confirmRemoval, confirmRole } from './confirmations';
import { GroupMemberRow, PendingMemberRow } from './member-row';
import { settingsLooks } from './settings-action';

type MembersCardProps = {
  hub: GroupHub;
  group: Group;
  /** Those who were invited and haven't joined yet. */
  pending: readonly PendingGroupMember[];
  /**
   * Must have an entry for every member of the group, because each row reads its fields without a
   * check.
   */
  shown: ShownPeople;
  /** Who is there now, once that is known. */
  online: ReadonlySet<string> | undefined;
  nameOf: (publicKey: string) => string;
  isAdmin: boolean;
  /** The user is the only administrator, and has to stay one. */
  isSoleAdmin: boolean;
  isBusy: boolean;
  onOpen: (publicKey: string) => void;
  onAdd: () => void;
  ask: (confirmation: Confirmation) => void;
};

/** Who is in the group. Administrators add and remove people here, and choose others. */
export function MembersCard({ hub, group, pending, shown, nameOf, isAdmin, isBusy, ask, ...props }: MembersCardProps) {
  // The count in the heading adds both lists: five members and two invitations give 7. Where the
  // parent passes no invitations, the same group shows 5.
  const { id, members } = group;
  // This handler and the next go to every row, so they are made steady; a new function on each
  // render would redraw all the memoised rows.
  const changeRole = useSteadyHandler((member: GroupMember) =>
    ask(confirmRole(hub, id, member, nameOf(member.publicKey))),
  );
  const remove = useSteadyHandler(({ publicKey }: GroupMember) =>
    ask(confirmRemoval(hub, group, publicKey, nameOf(publicKey))),
  );
  return (
    <View style={settingsLooks.card}>
      <View style={styles.head}>
        <SectionText accessibilityRole="header" style={settingsLooks.heading}>
          {t('Участники')}
        </SectionText>
        <SectionText style={[settingsLooks.detail, styles.count]}>{members.length + pending.length}</SectionText>
        {isAdmin && (
          <Button compact secondary icon="plus" disabled={isBusy} onPress={props.onAdd}>
            {t('Добавить')}
          </Button>
        )}
      </View>
      {members.map(member => {
        const { publicKey } = member;
        // Own and other rows differ in their tools. With two administrators, each can give up
        // their own role but finds no bin on their own row; a sole administrator sees their role
        // button disabled. Until presence is known, nobody is marked as online.
        const isOwn = publicKey === hub.publicKey;
        return (
          <GroupMemberRow
            key={publicKey}
            member={member}
            shown={shown[publicKey]!}
            isOwn={isOwn}
            isOnline={!!props.online?.has(publicKey)}
            isBusy={isBusy}
            open={props.onOpen}
            isRoleFixed={isOwn && props.isSoleAdmin}
            changeRole={isAdmin ? changeRole : undefined}
            remove={isAdmin && !isOwn ? remove : undefined}
          />
        );
      })}
      {pending.map(member => (
        <PendingMemberRow key={member.publicKey} member={member} />
      ))}
    </View>
  );
}

/**
 * The count takes up the free width, which pushes the button for adding to the far edge; on a
 * narrow screen the head wraps.
 */
const styles = StyleSheet.create({
  head: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: uiSize(10) },
  count: { flexGrow: 1 },
});
