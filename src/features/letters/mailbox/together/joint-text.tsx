/*
 * Gives the joint pages one text component whose colour comes from the 'together' look and whose
 * sizes are scaled by the mailbox metrics.
 */
import type { ComponentProps } from 'react';
import { StyleSheet } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../../look/appearance';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';

/**
 * matchIos is left out of the props because the component sets it itself.
 */
type JointTextProps = Omit<ComponentProps<typeof SectionText>, 'matchIos'> & {
  /** Smaller and paler. */
  secondary?: boolean;
  centred?: boolean;
  bold?: boolean;
};

/** A text on the pages of letters for two. */
export function JointText({ secondary = false, centred = false, bold = false, style, ...rest }: JointTextProps) {
  const { ink, muted } = useEnvelopeAppearance('together');
  const { s } = useSupportMailboxMetrics();
  const look = secondary
    ? { color: muted, fontSize: s(16), lineHeight: s(22) }
    : { color: ink, fontSize: s(18), lineHeight: s(25) };
  // Later styles win, so a caller's own style can override colour, size, weight and alignment.
  return <SectionText matchIos {...rest} style={[look, bold && styles.bold, centred && styles.centred, style]} />;
}

const styles = StyleSheet.create({ bold: { fontWeight: '700' }, centred: { textAlign: 'center' } });
