import type {
  ModerationCursor,
  ModerationJournalItem,
  ModerationReport,
  ModerationStatus,
} from '@/net/api/records/moderation';
import { shareAdminJSON } from '../export-file';

type Selection = {
  format: 'rivu-moderation-partial-export-v1';
  exportedAt: number;
  selectionOnly: true;
  /** The server has more than what was loaded. */
  partial: boolean;
  nextCursor: ModerationCursor;
  loadedCount: number;
};

/** The complaints that an administrator has on the screen, as a file: its members stand in the order given here. */
export type ModerationPartialExport = Selection &
  (
    | {
        source: 'reports';
        selection: { status: ModerationStatus | 'all'; user?: string };
        items: readonly ModerationReport[];
      }
    | {
        source: 'user-journal';
        selection: { user: string };
        serverExportedAt: number;
        retentionDays: 30;
        until: string;
        items: readonly ModerationJournalItem[];
      }
  );

/** `check` throws once the export isn't wanted any more. */
export type ExportModeration = (document: ModerationPartialExport, check: () => void) => Promise<void>;

export const exportModerationVisible: ExportModeration = async (document, check) => {
  check();
  const time = new Date(document.exportedAt).toISOString().replace(/[:.]/g, '-');
  await shareAdminJSON(`rivu-moderation-${time}`, document, check);
};
