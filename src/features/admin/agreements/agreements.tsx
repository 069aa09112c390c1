/*
 * Searches the server for the consents of one login or public key and lists them as cards. The
 * reply is parsed into records for display, while its raw form is kept beside them for the
 * downloaded file. Searching and saving share one busy flag, which disables the field and the
 * buttons, and one notice for failures. The page also holds which card is open.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { shareAdminJSON } from '../export-file';
import { useAdminBack } from '../form/back-action';
import { AdminField } from '../form/fields';
import { AdminFailure, AdminPageHead } from '../form/page-parts';
import type { AdminSectionProps } from '../section-props';
import { ConsentCard } from './consent-card';
import { type ConsentLookup, parseConsentLookup } from './consent-lookup';

/** Looks up what somebody agreed to, and when. */
export function AdminAgreements({ client, onBack, backRef }: AdminSectionProps) {
  const [query, setQuery] = useState('');
  const [found, setFound] = useState<ConsentLookup>();
  // One id rather than a set, so opening a card closes the one before it; pressing the open card
  // sets it back to undefined.
  const [opened, setOpened] = useState<string>();
  const { isBusy, run } = useTask();
  const [failure, say] = useNotice();
  const leave = useAdminBack(backRef, onBack, { busy: isBusy });
  // Parsing comes before `setFound`, so a failed request or a wrong reply leaves the earlier
  // result in place.
  const find = () => run(async () => setFound(parseConsentLookup(await client.adminAgreements(query))), say);
  // Writes the reply as the server gave it, not the parsed records, so fields that the parser
  // drops stay in the file.
  const save = () => run(() => shareAdminJSON(`rivu-consents-${Date.now()}`, found?.reply), say);
  return (
    <>
      <AdminPageHead title="Согласия пользователей" busy={isBusy} onLeave={leave} />
      <SectionText style={g.small}>
        {t(
          'Поиск по точному логину или открытому ключу, включая удалённые аккаунты. Запись содержит дату и точный текст принятой редакции.',
        )}
      </SectionText>
      <AdminField
        label="Логин или открытый ключ"
        value={query}
        limit={64}
        disabled={isBusy}
        onChange={text => {
          setQuery(text);
          // Drops the old result at the first edit, so that the cards and the download cannot
          // belong to another query than the one in the field.
          setFound(undefined);
        }}
      />
      <Button disabled={isBusy || query.trim() === ''} onPress={() => void find()}>
        {t('Найти согласия')}
      </Button>
      {found && found.records.length > 0 && (
        <Button secondary disabled={isBusy} onPress={() => void save()}>
          {t('Скачать подтверждения (JSON)')}
        </Button>
      )}
      <AdminFailure key={failure?.id} text={failure?.text ?? ''} />
      {found?.records.length === 0 && (
        <SectionText style={g.body}>
          {t(
            found.accountExists
              ? 'Для этого аккаунта согласие ещё не зафиксировано. Ранее созданным аккаунтам согласие не проставляется задним числом.'
              : 'Сохранённые согласия не найдены.',
          )}
        </SectionText>
      )}
      {found?.records.map(record => (
        <ConsentCard
          key={record.id}
          record={record}
          isOpen={record.id === opened}
          onToggle={() => setOpened(record.id === opened ? undefined : record.id)}
        />
      ))}
    </>
  );
}
