/*
 * Draws the banner behind a group's picture and lets administrators replace or remove its image.
 * The exported component only computes a key from the account, the group and the membership epoch,
 * so the inner one starts with fresh state when any of them changes. Inside, an effect fetches the
 * image for the current cover revision, while a newly chosen photo is sent through the hub and
 * kept locally once saved. Both paths end in one piece of state, an image stored with its
 * revision, and it is drawn only while that revision equals the group's.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canManageGroup } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import { PhotoPicker } from '@/screens/people/pictures/photo-picker';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { settingsLooks } from './settings-action';

type GroupProfileCoverProps = {
  hub: GroupHub;
  group: Group;
  disabled?: boolean;
  /** Takes a text for the user, still to be translated, or the empty text when another attempt begins. */
  onError: (text: string) => void;
  /** The group's picture, in front of the cover. */
  children: ReactNode;
};

/** The cover of a group; its administrators choose another one. */
export function GroupProfileCover(props: GroupProfileCoverProps) {
  const { hub, group } = props;
  const epoch = memberEpoch(group, hub.publicKey);
  // What was loaded or chosen in one membership is nothing to another.
  return <Cover key={`${hub.publicKey}:${group.id}:${epoch}`} {...props} />;
}

function Cover({ hub, group, disabled = false, onError, children }: GroupProfileCoverProps) {
  const { id, hasCover, coverRevision: revision = 0 } = group;
  // Outside an active membership, or when the record has no cover, nothing is fetched and only the
  // gradient is seen, even if an image is still in state.
  const isShown = group.state === 'active' && memberEpoch(group, hub.publicKey) !== undefined && hasCover === true;
  const mayEdit = canManageGroup(group, hub.publicKey);
  // The image with the revision it belongs to. If 3 is loaded and the group moves on to 4,
  // isLoaded turns false: the old image disappears and the effect fetches again.
  const [loaded, setLoaded] = useState<{ revision: number; image: string }>();
  const [isPicking, setPicking] = useState(false);
  const { isBusy: isSaving, run } = useTask();
  const isMounted = useShown();
  const newestRevision = useSteadyHandler(() => revision);
  // Fetching, picking and saving all report here. What fails after unmounting or after the hub has
  // closed is dropped, as nobody is left to read it.
  const fail = useSteadyHandler((text: string) => {
    if (isMounted.current && !hub.closed) onError(text);
  });

  const isLoaded = loaded?.revision === revision;
  const isOnline = useGroups(groups => !!groups.hub?.online);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what couldn't be fetched is tried again when the server is back
  useEffect(() => {
    if (!isShown || isLoaded) return;
    // Each run has its own controller, aborted by the cleanup. Both callbacks look at the signal
    // too, so a late answer for an earlier revision can neither replace the image nor show an
    // error.
    const loading = new AbortController();
    const { signal } = loading;
    hub.cover(id, signal).then(
      image => signal.aborted || setLoaded({ revision, image }),
      () => signal.aborted || fail('Не удалось загрузить обложку.'),
    );
    return () => loading.abort();
  }, [hub, id, isShown, isLoaded, revision, fail, isOnline]);

  const save = (cover: string) => {
    // Picking a photo takes a while, so the group is looked up again and the rights are checked on
    // its present record, not on the one last drawn.
    const now = hub.groups.find(group => group.id === id);
    if (disabled || hub.closed || !canManageGroup(now, hub.publicKey)) return;
    void run(async () => {
      const saved = await hub.update(id, { cover });
      // The chosen image is kept only if its revision is the one the group shows now. If the save
      // returns 5 while another change has already brought 6, it is left out and the effect
      // fetches 6.
      const after = saved?.coverRevision ?? 0;
      if (isMounted.current && after === newestRevision()) setLoaded({ revision: after, image: cover });
    }, fail);
  };

  const image = isShown && isLoaded ? loaded.image : '';
  // Removal also waits while a photo is being picked. The picker itself is held back only by
  // saving or by the parent, not by its own picking.
  const isOff = disabled || isPicking || isSaving;
  return (
    <View style={styles.editor}>
      <View style={[styles.banner, hasCover && styles.tall]}>
        <SurfaceGradient from="#5a9daa" to="#d4dab5" />
        {image !== '' && (
          <Image
            source={{ uri: image }}
            accessibilityLabel={t('Обложка чата')}
            resizeMode="cover"
            style={StyleSheet.absoluteFill}
          />
        )}
        {children}
      </View>
      {mayEdit && (
        <>
          <SectionText style={settingsLooks.heading}>{t('Обложка чата')}</SectionText>
          <View style={styles.buttons}>
            <PhotoPicker
              link
              variant="cover"
              label={t(isSaving ? 'Сохраняем…' : 'Выбрать обложку')}
              disabled={disabled || isSaving}
              onBusy={setPicking}
              onError={fail}
              onPhoto={save}
            />
            {hasCover && (
              <Button compact secondary disabled={isOff} onPress={() => save('')}>
                {t('Убрать')}
              </Button>
            )}
          </View>
          <SectionText style={settingsLooks.detail}>{t('Обложку видят только участники чата.')}</SectionText>
        </>
      )}
    </View>
  );
}

/**
 * The later style wins, so a group with a cover gets at least 160 instead of 118. The hidden
 * overflow cuts the image to the rounded corners.
 */
const styles = StyleSheet.create({
  editor: { gap: uiSize(4) },
  banner: {
    minHeight: uiSize(118),
    alignItems: 'center',
    justifyContent: 'flex-end',
    paddingBottom: uiSize(6),
    borderRadius: uiSize(14),
    overflow: 'hidden',
  },
  tall: { minHeight: uiSize(160) },
  buttons: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: uiSize(12) },
});
