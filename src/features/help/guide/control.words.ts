/*
 * Builds the controls that the scenes list; one that names no gesture is explained as a plain tap.
 */
import type { IconName } from '@/ui/kit/icons/icon';
import type { GuideControl, Pair } from './guide-scene';

export function control(
  id: string,
  icon: IconName,
  title: Pair,
  detail: Pair,
  gesture: Pair = ['Нажатие', 'Tap'],
): GuideControl {
  return { id, icon, title, detail, gesture };
}

/**
 * Passed as the gesture to replace that tap.
 */
export const HOLD_MESSAGE: Pair = [
  'Удержание или правая кнопка мыши на компьютере',
  'Hold, or right-click on a computer',
];
