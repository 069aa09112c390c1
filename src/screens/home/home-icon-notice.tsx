import { useEffect, useState } from 'react';
import { Pressable } from 'react-native';
import { t } from '@/core/i18n/language';
import { isLostWhenIdle } from '@/platform/storage-access';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** Tells whoever has the app in a tab that may lose their chats where they would stay. */
export function HomeIconNotice({ onOpen }: { onOpen: () => void }) {
  const [isNeeded, setNeeded] = useState(false);
  useEffect(() => {
    isLostWhenIdle().then(setNeeded, () => {});
  }, []);
  if (!isNeeded) return null;
  return (
    <Pressable accessibilityRole="button" onPress={onOpen} style={g.notice}>
      <SectionText style={g.small}>
        {t(
          'Во вкладке браузер может удалить чаты, если неделю её не открывать. Открывайте Rivu значком на экране «Домой» →',
        )}
      </SectionText>
    </Pressable>
  );
}
