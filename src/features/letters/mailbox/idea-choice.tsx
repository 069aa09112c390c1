/*
 * Lets people decide how a picked idea enters their letter. All state lives in `mailbox`: while it
 * holds an `idea`, a panel previews it and offers to append, replace or cancel; once there is
 * none, a single undo button shows for as long as the mailbox says the insertion can be undone.
 * Each press goes straight to a mailbox method, and the next render follows from what that
 * changed.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import type { Mailbox } from '../drafts/use-mailbox';
import { useEnvelopeAppearance } from '../look/appearance';
import type { EnvelopePalette } from '../looks/envelope-look';

/** Asks what becomes of the own words when an idea is taken, and gives them back afterwards. */
export function MailboxIdeaChoice({ mailbox }: { mailbox: Mailbox }) {
  const { mode, busy, idea, canAppendIdea, canUndoIdea } = mailbox;
  const { palette } = useEnvelopeAppearance(mode);
  // A pending idea comes before undo: with both `idea` and `canUndoIdea` set, the panel shows and
  // the undo button doesn't.
  if (!idea) {
    if (!canUndoIdea) return null;
    return <Choice palette={palette} disabled={busy} label={t('Отменить вставку идеи')} onPress={mailbox.undoIdea} />;
  }
  const text = { color: palette.ink };
  // An idea whose `text` is undefined gets no note line and offers to replace the title only. An
  // empty string hides the line too, but the label still names title and text.
  const note = { color: palette.muted };
  // Spread first, so that a later `disabled` wins. With `busy` false and `canAppendIdea` false,
  // appending is disabled while replacing and cancelling still work.
  const choice = { palette, disabled: busy };
  return (
    <View style={[styles.panel, { backgroundColor: palette.surface, borderColor: palette.line }]}>
      <SectionText matchIos accessibilityRole="header" style={[styles.heading, text]}>
        {t('Как использовать идею?')}
      </SectionText>
      <SectionText matchIos selectable style={[styles.words, text]}>
        {idea.title}
      </SectionText>
      {!!idea.text && (
        <SectionText matchIos selectable style={[styles.words, note]}>
          {idea.text}
        </SectionText>
      )}
      <Choice
        {...choice}
        primary
        disabled={busy || !canAppendIdea}
        label={t('Добавить к моим словам')}
        onPress={() => mailbox.applyIdea('append')}
      />
      {!canAppendIdea && (
        <SectionText matchIos style={[styles.words, note]}>
          {t('Текст с идеей превысит 4000 символов.')}
        </SectionText>
      )}
      <Choice
        {...choice}
        label={t(idea.text === undefined ? 'Заменить название' : 'Заменить название и текст')}
        onPress={() => mailbox.applyIdea('replace')}
      />
      <Choice {...choice} label={t('Отмена')} onPress={mailbox.cancelIdea} />
    </View>
  );
}

type ChoiceProps = {
  label: string;
  palette: EnvelopePalette;
  disabled: boolean;
  onPress: () => void;
  primary?: boolean;
};

function Choice({ label, palette, disabled, onPress, primary = false }: ChoiceProps) {
  // Ground and ink are picked as a pair, so the label keeps the colour meant for its background.
  const [ground, ink] = primary ? [palette.accent, palette.onAccent] : [palette.soft, palette.ink];
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={[styles.choice, { backgroundColor: ground }, disabled && styles.disabled]}
    >
      <SectionText matchIos style={[styles.label, { color: ink }]}>
        {label}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  panel: { gap: 10, padding: 14, borderWidth: 1, borderRadius: 16 },
  heading: { fontSize: 18, lineHeight: 24, fontWeight: '700' },
  words: { fontSize: 16, lineHeight: 22 },
  choice: { minHeight: 44, justifyContent: 'center', padding: 10, borderRadius: 12 },
  label: { fontSize: 16, lineHeight: 21, fontWeight: '600', textAlign: 'center' },
  disabled: { opacity: 0.5 },
});
