/** Where the description of a file is kept from its first upload on, with those whom it is for. */
export function mediaDraftKey(owner: string, room: string, messageId: string): string {
  return `roda.secure-media-draft.v3:${owner}:${room}:${messageId}`;
}
