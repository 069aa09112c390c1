/** Which calls the user wants to see. */
export type CallFilter = { readonly query: string; readonly missedOnly: boolean };

export const ALL_CALLS: CallFilter = { query: '', missedOnly: false };
