/** Stands for exactly one sealed call signal. Known by identity: a copy is worth nothing. */
export type RtcWritePermit = { readonly [member: string]: never };
