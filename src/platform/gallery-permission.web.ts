export const askGalleryPermission = async (): Promise<boolean> => true;
