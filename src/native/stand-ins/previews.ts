import { pictures } from '@/platform/pictures';
import { saveVideoStill } from '@/platform/video-still';
import type { PreviewModule } from '../media-module';
import { LONGEST_PREVIEW_SIDE, MOST_PREVIEWED_PIXELS } from './preview-limits';

export const previewStandIn: PreviewModule = {
  async preparePreview(source, isVideo, target) {
    if (isVideo) return saveVideoStill(source, target, LONGEST_PREVIEW_SIDE);
    const limits = { mostPixels: MOST_PREVIEWED_PIXELS, fit: LONGEST_PREVIEW_SIDE };
    const { width, height } = await pictures.redraw(source, target, { ...limits, quality: 0.85 });
    return { width, height };
  },
};
