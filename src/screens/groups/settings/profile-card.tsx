/*
 * Draws a group's cover, photo, title, description and member count, with editing for an
 * administrator. Typed text lives in the parent's `draft` and is laid over the current group at
 * each render, so fields nobody has touched keep following the group. The save button sends the
 * text through `run`, and the draft is emptied only once `hub.update` has succeeded. A new photo
 * goes to `hub.update` at once, without `run` or the draft.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canWriteGroup } from '@/chat/groups/members/access';
import { t } from '@/core/i18n/language';
import type { Group } from '@/model/messages/groups/group-record';
import { Button } from '@/ui/kit/controls/button';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { GroupDescriptionInput, GroupTitleInput } from '../profile-inputs';
import { GroupProfileCover } from './cover-editor';
import { settingsLooks } from './settings-action';

const PHOTO = uiSize(106);

/** What the user has typed. The rest follows the group: another administrator may be changing it. */
export type ProfileDraft = { title?: string; description?: string; isDescribing?: boolean };

type GroupProfileCardProps = {
  hub: GroupHub;
  group: Group;
  isAdmin: boolean;
  isBusy: boolean;
  draft: ProfileDraft;
  /**
   * Replaces the whole draft, so a change to one field has to spread the others in.
   */
  onDraft: (draft: ProfileDraft) => void;
  run: (change: () => Promise<unknown>) => Promise<void>;
  /**
   * Handed to the cover alone. A save that fails rejects inside the change given to `run`.
   */
  onError: (text: string) => void;
};

/** What a group looks like and is called. */
export function GroupProfileCard(props: GroupProfileCardProps) {
  const { hub, group, isAdmin, isBusy, draft, onDraft, run, onError } = props;
  const { id, description, photo, members } = group;
  const { isDescribing = false } = draft;
  // The draft is spread last, so a typed value wins even when it is an empty string: `{ title: ''
  // }` gives an empty field, not the group's title.
  const typed = { title: group.title, description, ...draft };
  // The trimmed title is what is compared and stored. Typing a space after "Trip" therefore
  // doesn't bring up the save button, and a title of spaces alone counts as empty and disables it.
  const title = typed.title.trim();
  const save = () =>
    run(async () => {
      // Both texts are sent each time. Unless the description is being edited, the group's present
      // one goes along as it is, untrimmed.
      await hub.update(id, { title, description: isDescribing ? typed.description.trim() : description });
      // Not reached when the update throws, so what was typed survives a failure. An empty draft
      // also closes the description field, because `isDescribing` falls back to false.
      onDraft({});
    });
  // The cover depends on `canWriteGroup`, while the photo, title and description depend on
  // `isAdmin`.
  return (
    <View style={settingsLooks.card}>
      <GroupProfileCover hub={hub} group={group} disabled={isBusy || !canWriteGroup(group)} onError={onError}>
        {isAdmin ? (
          <Avatar
            name={title || group.title}
            photo={photo}
            size={PHOTO}
            outlineColor={colors.surface}
            onPhotoChange={async next => void (await hub.update(id, { photo: next }))}
          />
        ) : (
          <Avatar name={group.title} photo={photo} size={PHOTO} outlineColor={colors.surface} />
        )}
      </GroupProfileCover>
      {isAdmin ? (
        <GroupTitleInput
          editable={!isBusy}
          value={typed.title}
          onChangeText={text => onDraft({ ...draft, title: text })}
          style={styles.input}
        />
      ) : (
        <SectionText style={[settingsLooks.heading, styles.middle]}>{group.title}</SectionText>
      )}
      {isAdmin && isDescribing ? (
        <GroupDescriptionInput
          editable={!isBusy}
          value={typed.description}
          onChangeText={text => onDraft({ ...draft, description: text })}
          style={styles.input}
        />
      ) : (
        description !== '' && <SectionText style={settingsLooks.detail}>{description}</SectionText>
      )}
      {isAdmin && !isDescribing && (
        <Pressable
          accessibilityRole="button"
          disabled={isBusy}
          onPress={() => onDraft({ ...draft, isDescribing: true })}
          style={styles.link}
        >
          <SectionText style={{ color: colors.blue }}>
            {t(description ? 'Изменить описание' : 'Добавить описание')}
          </SectionText>
        </Pressable>
      )}
      <View style={[styles.footer, isAdmin && styles.tall]}>
        <SectionText style={settingsLooks.detail}>{t('Участников: {0}', [members.length])}</SectionText>
        {isAdmin && (isDescribing || title !== group.title) && (
          <Button
            compact
            icon="check"
            label={t('Сохранить изменения')}
            disabled={isBusy || title === ''}
            onPress={() => void save()}
          >
            {t('Сохранить')}
          </Button>
        )}
      </View>
    </View>
  );
}

/**
 * The minimum heights of 44 aren't passed through `uiSize`, so a smaller scale doesn't shrink what
 * has to be touched.
 */
const styles = StyleSheet.create({
  input: { minHeight: 44, paddingVertical: uiSize(8), paddingHorizontal: uiSize(12), fontSize: uiSize(15) },
  middle: { textAlign: 'center' },
  link: { alignSelf: 'flex-start', minHeight: 44, justifyContent: 'center' },
  footer: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: uiSize(12),
  },
  // There is room for the button that comes with the first change.
  tall: { minHeight: 44 },
});
