/** Whom a streamed video is for. Two audiences are equal when their JSON texts are: `peer` first, an empty epoch left out. */
export type MediaV2Audience = { readonly peer: string; readonly epoch?: string };
