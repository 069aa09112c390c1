/** Whom an ordinary write addresses. The fence blocks it when that chat has moved to the secure protocol. */
export type LegacyWriteContext =
  | { readonly kind: 'peer'; readonly peer: string }
  | { readonly kind: 'group'; readonly groupId: string; readonly recipients?: readonly string[] }
  | { readonly kind: 'audience'; readonly recipients?: readonly string[] };
