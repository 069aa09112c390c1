import type { ServerClient } from '@/net/api/client/server-client';

/** What “back” means on the page that is shown now. A page puts its own action there, and takes it away again. */
export type BackSlot = { current: (() => void) | undefined };

/** What every section of the administrators' panel gets. */
export type AdminSectionProps = {
  /** The panel's own: a section never closes it. */
  client: ServerClient;
  /** Leads to the list of sections. */
  onBack: () => void;
  backRef: BackSlot;
  /** The server abroad counts less: it has no figures of its users. */
  minimal: boolean;
};
