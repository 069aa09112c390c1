import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeContentTheme } from '../look/content-paper';

/** A word beside a medium, on the paper of its letter. */
export function PaperNote({ alert = false, children }: { alert?: boolean; children: string }) {
  const { isDark, muted } = useEnvelopeContentTheme();
  const red = isDark ? '#ffc0c8' : '#94303e';
  return (
    <SectionText
      matchIos
      role={alert ? 'alert' : undefined}
      style={{ fontSize: 13, lineHeight: 18, color: alert ? red : muted }}
    >
      {children}
    </SectionText>
  );
}
