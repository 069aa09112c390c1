/*
 * Edits the region and city of one account. AdminEditor is given the reading and writing, and
 * hands the draft, a way to change it and the lock to the fields inside.
 */
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminField } from '../form/fields';
import { AdminEditor } from '../form/record-editor';
import type { BackSlot } from '../section-props';
import { type AdminUser, accountName, parseTerritories, type Territory } from './user-list';

type TerritoryProps = {
  client: ServerClient;
  user: AdminUser;
  onBack: () => void;
  /** The list shows regions and cities, too. */
  onSaved: () => void;
  backRef: BackSlot;
};

/** The region and city of an account. */
export function UserTerritory({ client, user, onBack, onSaved, backRef }: TerritoryProps) {
  const { publicKey } = user;
  const read = async (): Promise<Territory> => {
    const items = parseTerritories(await client.adminTerritories(publicKey));
    // The answer is a list, so the account is looked up by its key. Without a record the form
    // starts with empty fields and revision 0 instead of failing.
    return items.find(item => item.publicKey === publicKey) ?? { publicKey, region: '', city: '', revision: 0 };
  };
  const write = async (draft: Territory) => {
    // If this throws, the list isn't told and nothing is read back. After a success the record is
    // read again, so the editor goes on with what the server now holds, its revision included.
    await client.adminSaveTerritory(draft);
    onSaved();
    return read();
  };
  // Each field spreads the draft and replaces one value, which carries the key and the revision
  // along to the save.
  return (
    <AdminEditor title="Регион и город" read={read} write={write} onBack={onBack} backRef={backRef}>
      {(draft, edit, disabled) => (
        <>
          <SectionText selectable style={g.heading}>
            {accountName(user)}
          </SectionText>
          <AdminField
            label="Регион"
            value={draft.region}
            onChange={region => edit({ ...draft, region })}
            disabled={disabled}
          />
          <AdminField
            label="Город"
            value={draft.city}
            onChange={city => edit({ ...draft, city })}
            disabled={disabled}
          />
          <SectionText style={g.small}>
            {t(
              'Пустые поля исключают пользователя из соответствующих территориальных рассылок. Общая рассылка остаётся доступна.',
            )}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}
