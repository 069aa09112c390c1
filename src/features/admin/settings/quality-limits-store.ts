/*
 * Supplies the shared draft store with the requests for call limits, and with the checks on their
 * replies. Both loading and saving refuse a revision older than the one already held.
 */
import { hasSameMembers } from '@/basics/same-members';
import type { ServerClient } from '@/net/api/client/server-client';
import { parseQualityLimits, type QualityCeilings, type QualityLimits } from '@/net/api/records/quality-access';
import { NativeAdminDraft } from '../form/draft-store';

export type ClientGroup = 'ordinary' | 'dedicated';

/** The limits of all calls while they are edited. A save counts only when the server shows exactly what was sent. */
export class AdminQualityLimitsEditor extends NativeAdminDraft<QualityLimits> {
  constructor(client: ServerClient) {
    super(
      async () => this.newest(await client.getAdminQualityLimits()),
      async draft => {
        // Both functions use `this`, so they may run only once `super` has returned.
        const stored = this.newest(await client.updateAdminQualityLimits(draft));
        // If revision 7 was sent, the reply must have 8 and the same limits for both groups.
        // Otherwise the save is reported as unconfirmed.
        const isSaved =
          stored.revision === draft.revision + 1 &&
          hasSameMembers(stored.ordinary, draft.ordinary) &&
          hasSameMembers(stored.dedicated, draft.dedicated);
        if (!isSaved) throw new Error('Не удалось подтвердить сохранение настроек качества.');
        return stored;
      },
    );
  }

  /**
   * Does nothing before the first load. The other group and the other field are copied, and the
   * whole is parsed again before it becomes the draft.
   */
  readonly change = (group: ClientGroup, field: keyof QualityCeilings, value: number): void => {
    const { draft } = this.getSnapshot();
    if (draft) this.edit(parseQualityLimits({ ...draft, [group]: { ...draft[group], [field]: value } }));
  };

  /**
   * An equal revision passes, as does anything while nothing is saved yet.
   */
  private newest(limits: QualityLimits): QualityLimits {
    const { saved } = this.getSnapshot();
    if (saved && limits.revision < saved.revision) {
      throw new Error('Сервер вернул устаревшие настройки качества. Повторите загрузку.');
    }
    return limits;
  }
}
