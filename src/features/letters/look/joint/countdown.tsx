import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { SectionText } from '@/ui/kit/text/section-text';
import { type JointStyle, jointArt, jointDesigns } from '../joint-designs';
import { Plate } from '../plate';
import { JointImage } from './materials';

const grounds = {
  j1: jointArt.lamps.night,
  j2: jointArt.shores.paper,
  j3: jointArt.lab.silk,
  j4: jointArt.stage.silk,
};

type JointCountdownProps = {
  styleId: JointStyle;
  /** When the letter is open on both sides, by the shared time. */
  openAt: number;
  /** Translated. */
  label: string;
};

/** The last seconds before two people open a letter. */
export function JointCountdown({ styleId, openAt, label }: JointCountdownProps) {
  const { chrome, paper, ink } = jointDesigns[styleId];
  const isPaper = styleId === 'j2' || styleId === 'j3';
  return (
    <View
      style={[
        styles.panel,
        styleId === 'j4' && styles.aboveSeats,
        { borderRadius: styleId === 'j3' ? 5 : 15, backgroundColor: isPaper ? paper : chrome },
      ]}
    >
      <Plate source={grounds[styleId]} mode={styleId === 'j2' || styleId === 'j4' ? 'repeat' : 'cover'} />
      {styleId === 'j4' && (
        <View style={styles.seats}>
          <JointImage source={jointArt.stage.seats} ratio={5} />
        </View>
      )}
      <Seconds styleId={styleId} openAt={openAt} />
      <SectionText matchIos style={[styles.label, styleId === 'j2' && { color: ink }]}>
        {label}
      </SectionText>
    </View>
  );
}

/** All that a second draws anew. */
function Seconds({ styleId, openAt }: Omit<JointCountdownProps, 'label'>) {
  const [left, setLeft] = useState(() => secondsUntil(openAt));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const tick = () => {
      const seconds = secondsUntil(openAt);
      setLeft(seconds);
      // At the very moment when the number changes: both phones then count as one.
      if (seconds > 0) timer = setTimeout(tick, openAt - sharedTime() - (seconds - 1) * 1000);
    };
    tick();
    return () => clearTimeout(timer);
  }, [openAt]);
  const { display, ink } = jointDesigns[styleId];
  return (
    <SectionText
      matchIos
      testID="together-countdown"
      accessibilityLiveRegion="polite"
      style={[
        styles.value,
        display && { fontFamily: display },
        styleId === 'j2' && { color: ink },
        (styleId === 'j1' || styleId === 'j4') && styles.glow,
      ]}
    >
      {left || '◇'}
    </SectionText>
  );
}

const secondsUntil = (moment: number) => Math.max(0, Math.ceil((moment - sharedTime()) / 1000));

const styles = StyleSheet.create({
  panel: { minHeight: 150, alignItems: 'center', justifyContent: 'center', overflow: 'hidden', padding: 12 },
  aboveSeats: { paddingBottom: 28 },
  seats: { position: 'absolute', left: 0, right: 0, bottom: 0 },
  value: { fontSize: 70, lineHeight: 83, fontWeight: '600', color: '#ffdd97', fontVariant: ['tabular-nums'] },
  glow: { textShadowColor: '#b56836', textShadowRadius: 10, textShadowOffset: { width: 0, height: 0 } },
  label: { fontSize: 15, fontWeight: '600', color: '#fff1d2', textAlign: 'center' },
});
