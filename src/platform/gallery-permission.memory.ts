/** What the owner of a test's phone answers. */
export const galleryPermission = { willGrant: true };

export const askGalleryPermission = async (): Promise<boolean> => galleryPermission.willGrant;
