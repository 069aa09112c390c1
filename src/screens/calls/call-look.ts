import { StyleSheet } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';

/** A call looks the same in every theme: white on a deep evening blue. */
export const callColors = {
  scene: '#293951',
  ink: '#ffffff',
  soft: '#ffffffcc',
  /** A button that rests, and one that is on. */
  plain: '#ffffff29',
  chosen: '#ffffff',
  chosenInk: '#153856',
  red: '#d9425a',
  green: '#1f9d72',
  /** What lies over a picture. */
  veil: '#14202fb8',
} as const;

export const callTexts = StyleSheet.create({
  name: {
    fontSize: uiSize(30),
    lineHeight: uiSize(37),
    fontWeight: '600',
    textAlign: 'center',
    color: callColors.ink,
  },
  status: { fontSize: uiSize(17), lineHeight: uiSize(24), textAlign: 'center', color: callColors.soft },
  small: { fontSize: uiSize(13), lineHeight: uiSize(18), textAlign: 'center', color: callColors.soft },
  notice: { fontSize: uiSize(15), lineHeight: uiSize(21), textAlign: 'center', color: callColors.ink },
});
