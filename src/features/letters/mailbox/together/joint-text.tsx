import type { ComponentProps } from 'react';
import { StyleSheet } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../../look/envelope-styles';
import { jointDesigns, jointStyle } from '../../look/joint-designs';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';

/** The design that letters for two have now. */
export function useJointDesign() {
  const { id, dark, palette } = useEnvelopeAppearance('together');
  const styleId = jointStyle(id);
  return { styleId, dark, palette, ...jointDesigns[styleId] };
}

type JointTextProps = Omit<ComponentProps<typeof SectionText>, 'matchIos'> & {
  /** Smaller and paler. */
  secondary?: boolean;
  centred?: boolean;
  bold?: boolean;
};

/** A text on the pages of letters for two. */
export function JointText({ secondary = false, centred = false, bold = false, style, ...rest }: JointTextProps) {
  const { ink, muted } = useJointDesign();
  const { s } = useSupportMailboxMetrics();
  const look = secondary
    ? { color: muted, fontSize: s(16), lineHeight: s(22) }
    : { color: ink, fontSize: s(18), lineHeight: s(25) };
  return <SectionText matchIos {...rest} style={[look, bold && styles.bold, centred && styles.centred, style]} />;
}

const styles = StyleSheet.create({ bold: { fontWeight: '700' }, centred: { textAlign: 'center' } });
