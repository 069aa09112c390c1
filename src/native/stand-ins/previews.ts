import { pictures } from '@/platform/pictures';
import type { PreviewModule } from '../media-module';
import { LONGEST_PREVIEW_SIDE, MOST_PREVIEWED_PIXELS } from './preview-limits';

/** A phone takes stills of videos in its native module only. */
export const previewStandIn: PreviewModule = {
  async preparePreview(source, isVideo, target) {
    if (isVideo) throw new Error('A still of a video needs the native module');
    const limits = { mostPixels: MOST_PREVIEWED_PIXELS, fit: LONGEST_PREVIEW_SIDE };
    const { width, height } = await pictures.redraw(source, target, { ...limits, quality: 0.85 });
    return { width, height };
  },
};
