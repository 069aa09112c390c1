/*
 * Draws the rows of the member list: full ones for members and a plain one for people still
 * invited. A member's row combines the group's record, the name and pictures prepared by the
 * parent, and the last seen time, which it reads from the hub itself. Presses on the row lead to
 * open, while the tools for role and removal appear only when their callbacks are given.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { lastSeenLabel } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import type { GroupMember, PendingGroupMember } from '@/model/messages/groups/group-record';
import { useHub } from '@/screens/shell/messenger-context';
import { hintProps } from '@/ui/kit/controls/hint-props';
import type { IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { Avatar } from '@/ui/kit/people/avatar';
import { groupMemberColor } from '@/ui/kit/people/member-color';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors } from '@/ui/theme/themed-styles';
import type { ShownPerson } from '../chat/people';
import { settingsLooks, settingsStyles } from './settings-action';

/**
 * Also used for the indent of the line below a row, so that this line starts under the name.
 */
const PHOTO = uiSize(34);

/**
 * Rows are memoised, so the callbacks should keep their identity between renders. They take the
 * key or the member as an argument, which lets one function serve all rows.
 */
type GroupMemberRowProps = {
  member: GroupMember;
  shown: ShownPerson;
  isOwn: boolean;
  isOnline: boolean;
  isBusy: boolean;
  open: (publicKey: string) => void;
  /** They are the only administrator. */
  isRoleFixed: boolean;
  /** Both are for administrators. */
  changeRole?: ((member: GroupMember) => void) | undefined;
  /**
   * Left undefined, it hides the button altogether; a fixed role only disables its button.
   */
  remove?: ((member: GroupMember) => void) | undefined;
};

/** A member of a group. It is drawn again only when something of its own has changed. */
export const GroupMemberRow = memo(function GroupMemberRow(props: GroupMemberRowProps) {
  const { member, shown, isOwn, isOnline, isBusy, isRoleFixed, changeRole, remove } = props;
  const { publicKey, colorIndex } = member;
  const { name, photo, profilePhoto, isContact } = shown;
  // A dash stands for nothing to show. It is used without a hub, without a dialog with this person
  // and for somebody who is blocked, and a dash from the label itself is treated alike below.
  const lastSeen = useHub(hub =>
    hub?.dialogs.has(publicKey) && !hub.blocked.has(publicKey) ? lastSeenLabel(hub.presence.get(publicKey)) : '-',
  );
  const isAdmin = member.role === 'admin';
  // The user's own row opens nothing, and no row does while a change is running.
  const isOff = isOwn || isBusy;
  const open = () => {
    // The check is needed here besides the disabled properties: the avatar of a contact and the
    // last seen line call open without having one.
    if (!isOff) props.open(publicKey);
  };
  const role = t(isAdmin ? 'Администратор' : 'Участник') + (isOwn ? ` · ${t('Вы')}` : '');
  const online = isOnline ? ` · ${t('В сети')}` : '';
  // Being online wins over the last seen time. Somebody online has role and status under the name;
  // somebody offline with a known time has both on a separate line across the row; with a dash,
  // only the role is left under the name.
  const isSeenBelow = !isOnline && lastSeen !== '-';
  return (
    <View>
      <View style={styles.row}>
        {isContact && !isOwn ? (
          <Avatar
            name={name}
            photo={photo}
            profilePhoto={profilePhoto}
            peer={publicKey}
            size={PHOTO}
            onPress={open}
            longPressOnly
          />
        ) : (
          <Pressable aria-hidden focusable={false} disabled={isOff} onPress={open}>
            <Avatar name={name} photo={photo} size={PHOTO} />
          </Pressable>
        )}
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Меню участника {0}', [name])}
          {...hintProps(isSeenBelow ? undefined : role + online)}
          disabled={isOff}
          onPress={open}
          style={({ pressed }) => [styles.words, pressed && settingsStyles.faded]}
        >
          <SectionText numberOfLines={1} style={[styles.name, { color: groupMemberColor(colorIndex) }]}>
            {name}
          </SectionText>
          {!isSeenBelow && (
            <SectionText style={settingsLooks.detail}>
              {role}
              {isOnline && <SectionText style={{ color: colors.blue }}>{online}</SectionText>}
            </SectionText>
          )}
        </Pressable>
        {changeRole && (
          <MemberTool
            icon="shield"
            color={isAdmin ? colors.blue : colors.muted}
            label={t(isAdmin ? 'Снять права' : 'Назначить администратором')}
            name={name}
            disabled={isBusy || isRoleFixed}
            onPress={() => changeRole(member)}
          />
        )}
        {remove && (
          <MemberTool
            icon="trash"
            color={colors.red}
            label={t('Удалить участника')}
            name={name}
            disabled={isBusy}
            onPress={() => remove(member)}
          />
        )}
      </View>
      {isSeenBelow && (
        <SectionText
          numberOfLines={1}
          adjustsFontSizeToFit
          minimumFontScale={0.85}
          onPress={open}
          style={[settingsLooks.detail, styles.below]}
        >
          {`${role} · ${lastSeen}`}
        </SectionText>
      )}
    </View>
  );
});

/**
 * The label names the action and is the same on many rows, so the member's name goes along as a
 * hint.
 */
type MemberToolProps = {
  icon: IconName;
  color: string;
  label: string;
  /** Whose it is. */
  name: string;
  disabled: boolean;
  onPress: () => void;
};

/**
 * Fades when pressed and also when disabled, so a tool that can't be used looks different from one
 * that can.
 */
function MemberTool({ icon, color, label, name, disabled, onPress }: MemberToolProps) {
  return (
    <IconButton
      icon={icon}
      size={20}
      color={color}
      label={label}
      {...hintProps(name)}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => (pressed || disabled) && settingsStyles.faded}
    />
  );
}

/** Somebody who was invited and hasn't answered. */
export function PendingMemberRow({ member }: { member: PendingGroupMember }) {
  // The user's own contact record comes before what the invitation says: its name if not empty,
  // otherwise the invited one. The row has nothing to press, as it is given no callbacks.
  const contact = useContact(member.publicKey);
  const name = contact?.name || member.name;
  return (
    <View style={styles.row}>
      <Avatar name={name} photo={contact?.photo || contact?.profilePhoto} size={PHOTO} />
      <View style={styles.words}>
        <SectionText numberOfLines={1} style={[styles.name, { color: colors.ink }]}>
          {name}
        </SectionText>
        <SectionText style={settingsLooks.detail}>{t('Ожидаем подтверждения')}</SectionText>
      </View>
    </View>
  );
}

/**
 * The height never falls below 44, however small the interface is scaled: if uiSize(46) came to
 * 41, the row would still be 44 high.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: Math.max(44, uiSize(46)) },
  words: { flex: 1, minHeight: 44, justifyContent: 'center' },
  name: { fontSize: uiSize(15), lineHeight: uiSize(20), fontWeight: '600' },
  below: { paddingLeft: PHOTO + uiSize(10), paddingBottom: uiSize(6) },
});
