import type { DocumentWay } from './document-way';

export const documentWay: DocumentWay = 'share';
