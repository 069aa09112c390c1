/*
 * Lets people pick, remove and save the picture behind their profile, with a preview of how it
 * looks under their avatar. A choice lives only in the state of the editor until it is saved, and
 * the preview shows it in place of the stored picture. Saving writes it for the profile that the
 * editor was opened for, and then shows a notice; picking and saving block each other. The notice
 * and the error are kept untranslated and pass through `t` when they are drawn.
 */
import { useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { writeCover } from '@/model/contacts/own-profile/cover';
import { useOwnCover, useOwnPhoto, useOwnSettings } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { PhotoPicker } from '../pictures/photo-picker';

/** The card of the settings in which people choose the wide picture behind their profile. */
export function ProfileCoverEditor() {
  const owner = useHub(hub => hub?.publicKey);
  // What was chosen for one profile is nothing to another.
  return <CoverEditor key={owner} owner={owner} />;
}

function CoverEditor({ owner }: { owner: string | undefined }) {
  const photo = useOwnPhoto();
  const name = useOwnSettings().value?.displayName ?? '';
  const saved = useOwnCover();
  /** Differs from what is stored until that is saved. */
  const [chosen, setChosen] = useState<string>();
  // Set by the picker while it is at work. Nothing can be saved or removed meanwhile, as the
  // choice is about to change.
  const [isPicking, setPicking] = useState(false);
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  const { isBusy: isSaving, run } = useTask();
  const isBusy = isSaving || isPicking;
  const isShown = useShown();
  // An undefined `chosen` means that nothing was chosen, an empty one that the picture was
  // removed. That is why this is `??`: with a stored picture A, removing gives an empty image,
  // where `||` would bring A back.
  const image = chosen ?? saved ?? '';
  // While the owner or the stored picture is undefined there is nothing to compare with, and so no
  // change. Choosing the stored picture again isn't one either. `chosen` stays after saving: the
  // change ends when `saved` has become equal to it.
  const isChanged = owner !== undefined && saved !== undefined && image !== saved;
  // Also what allows `owner!` in `save`: the button is disabled as long as there is no owner.
  const canSave = isChanged && !isBusy;
  useBegunWork(isChanged);

  const choose = (next: string) => {
    setChosen(next);
    // The notice belongs to the picture saved before, and would seem to speak of the one just
    // chosen.
    setNotice('');
  };
  const save = () =>
    void run(async () => {
      // A removed picture is stored as null, which the delivery to the chats passes on as a
      // removal. The last argument is a function, so that it tells whether the editor is on screen
      // at the moment of asking, not at the press of the button.
      await writeCover(image || null, owner!, () => isShown.current);
      // Reached only when the writing went well.
      setNotice('Обложка сохранена. Контакты и участники общих чатов получат обновление при подключении.');
    }, setError);
  // Later children are painted over earlier ones: the gradient lies at the bottom, the picture
  // covers it, and the avatar comes last to stand on top of both.
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Обложка профиля')}
      </SectionText>
      <SectionText style={g.small}>
        {t(
          'Небольшая заставка за вашей аватаркой. Её видят ваши контакты и участники общих чатов, кроме заблокированных.',
        )}
      </SectionText>
      <View style={styles.band}>
        <SurfaceGradient from="#5a9daa" to="#d4dab5" />
        {image ? (
          <Image
            source={{ uri: image }}
            accessibilityLabel={t('Обложка профиля')}
            resizeMode="cover"
            style={StyleSheet.absoluteFill}
          />
        ) : (
          <SectionText style={styles.motto}>{t('Ваше настроение — в одном кадре')}</SectionText>
        )}
        <Avatar name={name} photo={photo} size={uiSize(60)} outlineColor="#ffffff" />
      </View>
      <View style={styles.buttons}>
        <PhotoPicker variant="cover" disabled={isBusy} onBusy={setPicking} onError={setError} onPhoto={choose} />
        {image !== '' && (
          <Button secondary disabled={isBusy} onPress={() => choose('')}>
            {t('Убрать')}
          </Button>
        )}
        <Button disabled={!canSave} onPress={save}>
          {t(isBusy ? 'Сохраняем…' : 'Сохранить')}
        </Button>
      </View>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
      {notice !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={g.small}>
          {t(notice)}
        </SectionText>
      )}
    </View>
  );
}

/**
 * The band clips its content, or the picture would stick out of the rounded corners. The motto is
 * positioned absolutely, so it takes no room from the avatar, which stays at the lower edge.
 */
const styles = StyleSheet.create({
  band: {
    height: uiSize(128),
    alignItems: 'center',
    justifyContent: 'flex-end',
    paddingBottom: uiSize(8),
    borderRadius: uiSize(16),
    overflow: 'hidden',
  },
  motto: {
    position: 'absolute',
    top: uiSize(10),
    left: uiSize(12),
    right: uiSize(12),
    fontSize: uiSize(14),
    fontWeight: '600',
    textAlign: 'center',
    color: '#10202f',
  },
  buttons: { gap: uiSize(10) },
});
