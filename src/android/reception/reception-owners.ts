/** The messenger of a process that may show nothing. It is current as long as the same profile is open. */
export type RestoredMessenger = {
  hub: { readonly closed: boolean; readonly server: string };
  isCurrent(): boolean;
};

/** What the tasks need of higher floors. With a ticket the phone's service is asked whether that work may still run. */
export type ReceptionOwners = {
  restoreMessenger(ticket?: string): Promise<RestoredMessenger | false>;
  /** Shows who is calling, as long as `isPermitted` says yes. */
  previewCall(workId: string, session: string, expiresAt: number, isPermitted: () => Promise<boolean>): Promise<void>;
  /** Puts the number of unread messages on the app's icon. */
  showBadge(): Promise<void>;
  /** The chats of several people, where the app has them. */
  groups?: {
    restore(ticket?: string): Promise<unknown>;
    areOnline(): boolean;
    haveSecureChats(owner: string): Promise<boolean>;
  };
};
