import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { webApplicationLink } from '../look/invitation-texts';

type WebApplicationButtonProps = { compact: boolean; open: (address: string) => void };

/** Leads to the app in a browser. Who is in one already sees no such button. */
export function WebApplicationButton({ compact, open }: WebApplicationButtonProps) {
  return (
    <Button compact={compact} secondary onPress={() => open(webApplicationLink())}>
      {t('Вход в web-приложение')}
    </Button>
  );
}
