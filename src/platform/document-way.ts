/**
 * How a document gets into a chat, whose gallery asks the device for photos and videos: it is shared from another app, or the
 * device's window for them also shows all files. Some have neither.
 */
export type DocumentWay = 'share' | 'all-files' | 'none';

export const documentWay: DocumentWay = 'share';
