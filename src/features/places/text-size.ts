import { uiSize } from '@/ui/kit/text/ui-scale';

/** What stands beside a map is a little larger than other texts. */
export const locationFontSize = (size: number): number => uiSize(Math.round(size * 1.14));

export const locationDefaultTextStyle = { fontSize: locationFontSize(14) };
