/*
 * Gives a region the translated name of its kind and a number counted from one.
 */
import { t } from '@/core/i18n/language';
import type { CleanCopyRegion } from './private-data';

/**
 * The mapped type demands a name for each kind, so a new kind without one doesn't compile.
 */
const NAMES: { readonly [kind in CleanCopyRegion['kind']]: string } = {
  phone: 'Телефон',
  email: 'Электронная почта',
  payment: 'Платёжные данные',
  address: 'Адрес',
  amount: 'Сумма',
  identity: 'Документ',
  manual: 'Ручная область',
};

/** `index` is its place in the list. */
export const regionName = ({ kind }: CleanCopyRegion, index: number) => `${t(NAMES[kind])} ${index + 1}`;
