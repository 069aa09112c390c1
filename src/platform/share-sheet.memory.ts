import type { ShareSheet } from './share-sheet';

/** What a test's user shared, the newest last. */
export const shareSheet: ShareSheet & {
  shared: ({ uri: string; mimeType?: string } | { text: string; title?: string })[];
  isAvailable: boolean;
  isReadLater: boolean;
} = {
  shared: [],
  isAvailable: true,
  isReadLater: false,
  available: async () => shareSheet.isAvailable,
  async shareFile(uri, { mimeType }) {
    shareSheet.shared.push({ uri, mimeType });
  },
  async shareText(text, _copied, title) {
    shareSheet.shared.push({ text, title });
  },
  shareReport: (text, title) => shareSheet.shareText(text, '', title),
};
