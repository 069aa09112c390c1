import { isAvailableAsync, shareAsync } from 'expo-sharing';
import { Share } from 'react-native';

/** Hands things to other apps. Both resolve when the sheet closes, whether or not anything was sent. */
export type ShareSheet = {
  /** The app that was chosen may read a file long after the sheet has closed. */
  readonly isReadLater: boolean;
  /** For files; a text can always be shared. */
  available(): Promise<boolean>;
  shareFile(uri: string, options: { mimeType?: string; dialogTitle?: string; UTI?: string }): Promise<void>;
  /** A browser without a sheet for texts copies it, and says `copied`. */
  shareText(text: string, copied: string, title?: string): Promise<void>;
  /** A long text. A browser without a sheet for texts saves it as the file `name`. */
  shareReport(text: string, title: string, name: string): Promise<void>;
};

export const shareSheet: ShareSheet = {
  isReadLater: true,
  available: () => isAvailableAsync(),
  shareFile: (uri, options) => shareAsync(uri, options),
  async shareText(text, _copied, title) {
    await Share.share(title ? { message: text, title } : { message: text }, title ? { dialogTitle: title } : {});
  },
  shareReport: (text, title) => shareSheet.shareText(text, '', title),
};
