/*
 * Edits the two invitation links, one for each interface, and shows the message that they produce.
 * The preview is built from the draft and not from what is saved, so it follows each change before
 * anything is sent. Saving and loading are left to the shared editor.
 */
import { useState } from 'react';
import { type Language, language, languageLabels, t } from '@/core/i18n/language';
import { nativeStaticInvitationMessage } from '@/net/api/records/install-invitations';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChoices, AdminField } from '../form/fields';
import { AdminEditor } from '../form/record-editor';
import type { AdminSectionProps } from '../section-props';
import { adminSettingTitles } from './titles';

/** Where people get the app who were invited. */
export function InvitationSettings({ client, ...ways }: AdminSectionProps) {
  // Concerns the preview alone: it isn't part of the draft, so switching it changes nothing that
  // would be saved. It starts with the language of the app.
  const [preview, setPreview] = useState<Language>(language);
  // Links are trimmed on every change, so a space that was pasted along reaches neither the
  // preview nor the server. Each field replaces its own link and copies the rest of the draft.
  return (
    <AdminEditor
      {...ways}
      title={adminSettingTitles.invitations}
      read={() => client.getAdminNativeInvitations()}
      write={draft => client.updateAdminNativeInvitations(draft)}
    >
      {(draft, edit) => (
        <>
          <AdminField
            label="Ссылка на Rivu · русский интерфейс"
            value={draft.invitationUrl}
            limit={1000}
            onChange={link => edit({ ...draft, invitationUrl: link.trim() })}
          />
          <AdminField
            label="Ссылка на Vodudi · международный интерфейс"
            value={draft.invitationUrlEn}
            limit={1000}
            onChange={link => edit({ ...draft, invitationUrlEn: link.trim() })}
          />
          <SectionText style={g.small}>
            {t('Ссылка выбирается по языку приложения. У каждого сервера свои настройки.')}
          </SectionText>
          <AdminChoices
            label="Язык предпросмотра"
            value={preview}
            options={Object.entries(languageLabels) as [Language, string][]}
            onChange={setPreview}
          />
          <SectionText selectable style={g.body}>
            {nativeStaticInvitationMessage(draft, preview)}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}
