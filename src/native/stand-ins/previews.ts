import type { PreviewModule } from '../media-module';

/** A phone renders previews in its native module only. */
export const previewStandIn: Partial<PreviewModule> = {};
