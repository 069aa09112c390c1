/*
 * Shows a card where a wallpaper is picked or taken away. Both choices go through one routine,
 * which gives the picture to the caller or stores it for the scope, then closes the card. Errors
 * of the picker and of saving share one notice.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { PhotoPicker } from '@/screens/people/pictures/photo-picker';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { saveChatWallpaper, type WallpaperScope } from './wallpaper-store';

/**
 * Without `onClose` there is no cancel button, and the card stays after a change.
 */
type ChatWallpaperEditorProps = {
  owner: string;
  scope: WallpaperScope;
  /** Called after a change, too. */
  onClose?: () => void;
  /** Takes the place of storing the picture on this device. */
  onChanged?: ((picture: string) => Promise<void>) | undefined;
};

/** Lets people choose what a chat stands on, or all chats. */
export function ChatWallpaperEditor({ owner, scope, onClose, onChanged }: ChatWallpaperEditorProps) {
  const isForAll = scope === 'default';
  // Kept apart from `isBusy`: picking holds back the buttons but not the picker itself.
  const [isPicking, setPicking] = useState(false);
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  // Takes a picked photo, or the empty text to go back to the general or built-in picture. A
  // failed save throws before `onClose`, so the card stays open and can show the error.
  const change = (picture: string) =>
    void run(async () => {
      // With `onChanged`, nothing is stored here, and `owner` and `scope` play no part in saving.
      await (onChanged ? onChanged(picture) : saveChatWallpaper(owner, scope, picture));
      onClose?.();
    }, setError);
  return (
    <View style={[g.card, !isForAll && styles.card, { backgroundColor: `${colors.surface}e0` }]}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t(isForAll ? 'Обои всех чатов' : 'Обои этого чата')}
      </SectionText>
      <PhotoPicker
        variant="wallpaper"
        label={t('Выбрать обои')}
        icon="photo"
        disabled={isBusy}
        onBusy={setPicking}
        onError={setError}
        onPhoto={change}
      />
      <Button secondary icon="photo" disabled={isBusy || isPicking} onPress={() => change('')}>
        {t(isForAll ? 'Стандартные обои' : 'Убрать обои этого чата')}
      </Button>
      {isForAll && <SectionText style={g.small}>{t('Обои, выбранные в отдельных чатах, сохранятся.')}</SectionText>}
      {onClose && (
        <Button secondary disabled={isBusy || isPicking} onPress={onClose}>
          {t('Отмена')}
        </Button>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}

/** Chooses the wallpaper of all chats that have none of their own. */
export function DefaultChatWallpaper() {
  const owner = useHub(hub => hub?.publicKey);
  // The key makes a new editor for another profile, so no error or unfinished choice of the last
  // one is carried over. Without a profile there is nobody to store for.
  return owner ? <ChatWallpaperEditor key={owner} owner={owner} scope="default" /> : null;
}

const styles = StyleSheet.create({ card: { width: '100%', maxWidth: uiSize(360), alignSelf: 'center' } });
