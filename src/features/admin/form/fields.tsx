/*
 * The form controls of the administrators' pages: a text field, a choice of one among several, and
 * a switch. They keep no state of their own: the value comes from the page, and a change goes back
 * through `onChange` for the page to store. Labels are translated here, so callers pass the source
 * text and not a translation.
 */
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { ThemedSwitch } from '@/ui/kit/controls/themed-switch';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/* Every label is a Russian source text. */

type FieldProps = {
  label: string;
  value: string;
  /**
   * Gets the whole text after the change, not just what was typed.
   */
  onChange: (text: string) => void;
  /**
   * Gives the field a greater least height and starts its text at the top.
   */
  multiline?: boolean;
  secret?: boolean;
  /** Brings up the keyboard with digits and signs. */
  numeric?: boolean;
  /** The most characters. */
  limit?: number;
  disabled?: boolean;
};

/**
 * Capitals and corrections are switched off, so that logins, codes and the like stay as typed.
 * Without a `limit` a field takes 100 characters, one with several lines too, so longer texts have
 * to name their own.
 */
export function AdminField(props: FieldProps) {
  const { label, value, onChange, multiline = false, secret = false, numeric = false } = props;
  const { limit = 100, disabled = false } = props;
  return (
    <View style={looks.part}>
      <SectionText style={g.small}>{t(label)}</SectionText>
      <SectionTextInput
        accessibilityLabel={t(label)}
        value={value}
        onChangeText={onChange}
        maxLength={limit}
        multiline={multiline}
        secureTextEntry={secret}
        keyboardType={numeric ? 'numbers-and-punctuation' : 'default'}
        editable={!disabled}
        autoCapitalize="none"
        autoCorrect={false}
        style={[g.input, multiline && looks.lines]}
      />
    </View>
  );
}

type ChoicesProps<Key extends string> = {
  label: string;
  /**
   * With undefined, or a key that isn't among the options, none is shown as chosen.
   */
  value: Key | undefined;
  /** Each key with its label, in the order shown. */
  options: readonly (readonly [key: Key, label: string])[];
  /**
   * Also called when the chosen key is pressed again.
   */
  onChange: (key: Key) => void;
  disabled?: boolean;
};

/**
 * The key type ties the value, the options and the handler together, so a page gets its own union
 * back and not a plain string.
 */
export function AdminChoices<Key extends string>(props: ChoicesProps<Key>) {
  const { label, value, options, onChange, disabled = false } = props;
  return (
    <View style={looks.part}>
      <SectionText style={g.small}>{t(label)}</SectionText>
      <View {...groupProps('radiogroup', t(label))} style={looks.choices}>
        {options.map(([key, name]) => (
          <Pressable
            key={key}
            {...choiceProps('radio', key === value)}
            accessibilityLabel={t(name)}
            disabled={disabled}
            onPress={() => onChange(key)}
            style={[looks.choice, key === value && looks.chosen, disabled && looks.faded]}
          >
            <SectionText style={looks.choiceText}>{t(name)}</SectionText>
          </Pressable>
        ))}
      </View>
    </View>
  );
}

type ToggleProps = { label: string; value: boolean; onChange: (isOn: boolean) => void; disabled?: boolean };

/**
 * The visible text is hidden from screen readers because the switch carries the same label;
 * otherwise they would come upon it twice.
 */
export function AdminToggle({ label, value, onChange, disabled = false }: ToggleProps) {
  return (
    <View style={g.row}>
      <SectionText aria-hidden style={[g.body, g.flex]}>
        {t(label)}
      </SectionText>
      <ThemedSwitch label={t(label)} isOn={value} disabled={disabled} onChange={onChange} />
    </View>
  );
}

/**
 * Later styles win in a list: `chosen` replaces the border and background colours of `choice`,
 * while `faded` changes the opacity alone, so a disabled option still shows whether it is chosen.
 */
const looks = themedStyles(() => ({
  part: { gap: uiSize(6) },
  lines: { minHeight: uiSize(110), textAlignVertical: 'top' },
  choices: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  choice: {
    maxWidth: '100%',
    minHeight: uiSize(44),
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(8),
    borderWidth: uiSize(1),
    borderRadius: uiSize(14),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blueLight },
  faded: { opacity: 0.5 },
  choiceText: { fontSize: uiSize(15), lineHeight: uiSize(21), color: colors.ink },
}));
