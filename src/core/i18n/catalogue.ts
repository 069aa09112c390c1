import catalogue from '@/core/i18n/generated/catalogue.json';
import { createCatalogueLookup } from './catalogue-lookup';

export const { canonicalTranslationSource, translationForSource } = createCatalogueLookup(catalogue);
