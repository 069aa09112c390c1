/*
 * Draws a panel with artwork, a label and a number of whole seconds left until a shared moment.
 * The panel itself keeps no state: the number lives in a child with its own timer, so a tick
 * redraws that child and leaves the artwork alone. Both take their colours from the `countdown`
 * part of the chosen look.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { SectionText } from '@/ui/kit/text/section-text';
import { envelopeLooks, type JointStyle } from '../../looks/look-list';
import { Plate } from '../plate';

type JointCountdownProps = {
  lookId: JointStyle;
  /** When the letter is open on both sides, by the shared time. */
  openAt: number;
  /** Translated. */
  label: string;
};

/** The last seconds before two people open a letter. */
export function JointCountdown({ lookId, openAt, label }: JointCountdownProps) {
  const { ground, art, mode, corner, ink, foot } = envelopeLooks[lookId].countdown;
  return (
    <View
      style={[styles.panel, foot !== undefined && styles.aboveFoot, { borderRadius: corner, backgroundColor: ground }]}
    >
      <Plate source={art} mode={mode} />
      {foot && <View style={styles.foot}>{foot}</View>}
      <Seconds lookId={lookId} openAt={openAt} />
      <SectionText matchIos style={[styles.label, ink !== undefined && { color: ink }]}>
        {label}
      </SectionText>
    </View>
  );
}

/** All that a second draws anew. */
function Seconds({ lookId, openAt }: Omit<JointCountdownProps, 'label'>) {
  // Counted before the first draw, so the number is right at once and not only after the effect
  // has run.
  const [left, setLeft] = useState(() => secondsUntil(openAt));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    // Each wait is reckoned afresh from the shared time, so small delays do not add up. With 2400
    // ms left it shows 3 and waits 2400 - 2000 = 400 ms, then shows 2 and waits 1000 ms. At 0 no
    // further timer is set.
    const tick = () => {
      const seconds = secondsUntil(openAt);
      setLeft(seconds);
      // At the very moment when the number changes: both phones then count as one.
      if (seconds > 0) timer = setTimeout(tick, openAt - sharedTime() - (seconds - 1) * 1000);
    };
    tick();
    // `timer` holds the latest wait, so this stops the chain wherever it stands when `openAt`
    // changes or the number leaves the screen.
    return () => clearTimeout(timer);
  }, [openAt]);
  const { display, countdown } = envelopeLooks[lookId];
  const { ink, hasGlow } = countdown;
  return (
    <SectionText
      matchIos
      testID="together-countdown"
      accessibilityLiveRegion="polite"
      style={[
        styles.value,
        display && { fontFamily: display },
        ink !== undefined && { color: ink },
        hasGlow && styles.glow,
      ]}
    >
      {left || '◇'}
    </SectionText>
  );
}

/**
 * Rounded up, so 1 ms still counts as 1 and 0 comes only at the moment itself. A moment in the
 * past gives 0 too, which `Seconds` shows as the sign.
 */
const secondsUntil = (moment: number) => Math.max(0, Math.ceil((moment - sharedTime()) / 1000));

const styles = StyleSheet.create({
  panel: { minHeight: 150, alignItems: 'center', justifyContent: 'center', overflow: 'hidden', padding: 12 },
  aboveFoot: { paddingBottom: 28 },
  foot: { position: 'absolute', left: 0, right: 0, bottom: 0 },
  value: { fontSize: 70, lineHeight: 83, fontWeight: '600', color: '#ffdd97', fontVariant: ['tabular-nums'] },
  glow: { textShadowColor: '#b56836', textShadowRadius: 10, textShadowOffset: { width: 0, height: 0 } },
  label: { fontSize: 15, fontWeight: '600', color: '#fff1d2', textAlign: 'center' },
});
