/*
 * Offers the choice between relayed and direct calls. The shared editor is handed the read and the
 * write, and gives back a draft with a function to change it; this page only supplies the fields
 * between them. What is chosen goes to the server through `write`, not at the moment of choosing.
 */
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChoices } from '../form/fields';
import { AdminEditor } from '../form/record-editor';
import type { AdminSectionProps } from '../section-props';
import { adminSettingTitles } from './titles';

/** Whether calls may go directly from one device to the other. */
export function CallRouteSettings({ client, ...ways }: AdminSectionProps) {
  // `client` is taken out for the two requests, and the other props go on to the editor untouched.
  // Each edit copies the draft and replaces `routing` alone, so whatever else the server sent with
  // it goes back in the write.
  return (
    <AdminEditor
      {...ways}
      title={adminSettingTitles.routing}
      read={() => client.getAdminCallRouting()}
      write={draft => client.updateAdminCallRouting(draft)}
    >
      {(draft, edit) => (
        <>
          <AdminChoices
            label="Новые звонки для всех пользователей"
            value={draft.routing}
            options={[
              ['relay', 'Только TURN'],
              ['direct-preferred', 'Напрямую с резервом TURN'],
            ]}
            onChange={routing => edit({ ...draft, routing })}
          />
          <SectionText style={g.small}>
            {t('Для отката выберите «Только TURN» и сохраните. Текущие разговоры продолжатся в прежнем режиме.')}
          </SectionText>
          <SectionText style={g.small}>
            {t(
              'Прямое соединение может раскрывать собеседнику ваш сетевой IP-адрес. Фактический маршрут показан на экране звонка.',
            )}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}
