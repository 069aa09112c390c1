/** Where the device keeps what belongs to one membership in a group. */
export function membershipKeys(owner: string, groupId: string, epoch: string) {
  const place = `${owner}:${groupId}:${epoch}`;
  return {
    history: `roda.group-history.v1:${place}`,
    /** What the keys of all files and of the wires that wait begin with. */
    blobs: `group-file:${place}:`,
    begunFiles: `roda.group-video-stage.v1:${place}`,
    wallpaper: `roda.group-wallpaper.v1:${place}`,
    /** Texts that aren't in the history yet; all memberships in the group share it. */
    unsavedTexts: `roda.composer-draft.v1:${owner}:group:${groupId}:pending`,
  };
}
