/*
 * Draws the picture guide of a help topic: a title, then a numbered card for each step. The steps
 * come ready in the user's language, and InstructionDrawing makes the picture from the step and
 * the topic. Number and picture are hidden from screen readers, so the title and the detail of a
 * step have to say everything by themselves.
 */
import { View } from 'react-native';
import { language } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { helpActionSteps } from '../texts/action-steps';
import { InstructionDrawing } from './instruction-drawing';
import { picturesTitle } from './pictures-title.words';

/** What a topic is about, step by step: a card with a picture for each. Nothing for what has no steps. */
export function HelpActionIllustrations({ topicId }: { topicId: string }) {
  // Asks for the Android steps in the language of this rendering. Their titles serve as keys of
  // the cards, so within a topic they have to differ.
  const steps = helpActionSteps(topicId, 'android', language());
  // Without this a topic that has no steps would show the title with nothing under it.
  if (!steps.length) return null;
  return (
    <View testID="help-action-illustrations" style={looks.column}>
      <SectionText accessibilityRole="header" style={looks.section}>
        {picturesTitle(language())}
      </SectionText>
      {steps.map((step, index) => (
        <View key={step.title} testID={`help-action-step-${index + 1}`} style={looks.card}>
          <View style={looks.heading}>
            <View style={looks.badge} aria-hidden>
              <SectionText style={looks.number}>{index + 1}</SectionText>
            </View>
            <SectionText accessibilityRole="header" style={looks.title}>
              {step.title}
            </SectionText>
          </View>
          <View testID={`help-action-drawing-${index + 1}`} style={looks.drawing} aria-hidden>
            <InstructionDrawing step={step} topicId={topicId} />
          </View>
          <SectionText style={looks.detail}>{step.detail}</SectionText>
        </View>
      ))}
    </View>
  );
}

/**
 * Letters and lines go through the same scaling, so lines don't get too tight when the letters
 * grow.
 */
const type = (fontSize: number, lineHeight: number) => ({
  fontSize: uiSize(fontSize),
  lineHeight: uiSize(lineHeight),
});

/**
 * Given as a function, so that the colours can be read again for another theme, where a plain
 * object would keep the first ones. The badge is a circle because its radius of 15 is half its
 * side of 30. The drawing needs its hidden overflow, or the picture would stick out of the round
 * corners.
 */
const looks = themedStyles(() => ({
  column: { gap: uiSize(12) },
  section: { ...type(13, 19), fontWeight: '700', letterSpacing: 0.5, color: colors.muted },
  card: {
    backgroundColor: colors.surface,
    borderRadius: uiSize(20),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    padding: uiSize(14),
    gap: uiSize(12),
  },
  heading: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  badge: {
    width: uiSize(30),
    height: uiSize(30),
    borderRadius: uiSize(15),
    borderWidth: uiSize(1.5),
    borderColor: colors.blue,
    alignItems: 'center',
    justifyContent: 'center',
  },
  number: { ...type(15, 20), fontWeight: '700', color: colors.blue },
  title: { ...type(16, 23), flex: 1, fontWeight: '700', color: colors.ink },
  drawing: {
    height: uiSize(167),
    borderRadius: uiSize(13),
    backgroundColor: colors.background,
    overflow: 'hidden',
  },
  detail: { ...type(14, 21), color: colors.text },
}));
