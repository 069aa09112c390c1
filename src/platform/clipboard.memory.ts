import type { Clipboard } from './clipboard';

/** What a test finds on the clipboard. With `refuses` the system takes and gives nothing. */
export const clipboard: Clipboard & {
  text: string;
  image: { bytes: Uint8Array; mime: string } | null;
  refuses: boolean;
} = {
  text: '',
  image: null,
  refuses: false,
  async setText(text) {
    if (!clipboard.refuses) clipboard.text = text;
    return !clipboard.refuses;
  },
  getText: async () => (clipboard.refuses ? '' : clipboard.text),
  async setImage(coming, mime) {
    const bytes = await coming;
    if (clipboard.refuses) throw new Error('The clipboard refused the picture');
    clipboard.image = { bytes, mime };
  },
};
