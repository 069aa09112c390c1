import { uiSize } from '@/ui/kit/text/ui-scale';

/** Buttons side by side, as many as there is room for. */
export const actionRow = { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) } as const;
