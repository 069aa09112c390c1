/*
 * Shows who sent the invitation and offers to open it or put it off. The card keeps no state:
 * opening is left to the parent's callback, putting off calls clearLaunch directly, and the card
 * stays for as long as the parent draws it.
 */
import { View } from 'react-native';
import { clearLaunch } from '@/account/opening-link';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** For somebody who came by a contact's personal link. */
export function PendingInvitation({ name, onOpen }: { name: string; onOpen: () => void }) {
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Вас приглашает {0}', [name])}
      </SectionText>
      <Button compact onPress={onOpen}>
        {t('Открыть приглашение')}
      </Button>
      <Button compact secondary onPress={clearLaunch}>
        {t('Не сейчас')}
      </Button>
    </View>
  );
}
