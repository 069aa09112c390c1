/*
 * Lets a birthday be typed into a field or chosen in a calendar. Both ways end in the same
 * `onChange`, so the parent holds the only value: a whole day, or the part typed so far. The field
 * turns that value into display text and masks what is typed before turning it back.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { localDateValue } from '@/basics/local-date';
import { t } from '@/core/i18n/language';
import { validBirthday } from '@/model/contacts/contact-record';
import { openDatePicker } from '@/platform/date-picker';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { dateInputText, dateInputValue, maskDateInput } from './date-text';

/** `value`: a day as 1990-03-12, or what has been typed of one. */
type ContactBirthdayInputProps = { value: string; onChange: (value: string) => void };

/** A day that is typed, or chosen in a calendar. */
export function ContactBirthdayInput({ value, onChange }: ContactBirthdayInputProps) {
  // The calendar starts at the day entered, or today while the text is empty or not yet a valid
  // day. Noon is given because a date without a time is read as UTC: 1990-03-12 alone would be
  // March 11 in the local time of places west of Greenwich.
  const openCalendar = () =>
    openDatePicker({
      date: value && validBirthday(value) ? new Date(`${value}T12:00:00`) : new Date(),
      earliest: new Date(1900, 0, 1),
      latest: new Date(),
      // Written from the local day, in the form that typing also yields.
      onPick: date => onChange(localDateValue(date)),
    });
  return (
    <View style={styles.row}>
      <SectionTextInput
        accessibilityLabel={t('День рождения контакта')}
        keyboardType="number-pad"
        placeholder={t('дд.мм.гггг')}
        placeholderTextColor={colors.muted}
        value={dateInputText(value)}
        maxLength={10}
        onChangeText={text => onChange(dateInputValue(maskDateInput(text)))}
        style={[g.input, styles.input]}
      />
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Открыть календарь')}
        onPress={openCalendar}
        style={({ pressed }) => [looks.calendar, pressed && styles.pressed]}
      >
        <Icon name="calendar" size={22} color={colors.blue} />
      </Pressable>
    </View>
  );
}

const looks = themedStyles(() => ({
  calendar: {
    width: uiSize(48),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(14),
    backgroundColor: colors.blueLight,
  },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: uiSize(8) },
  input: { flex: 1, minWidth: 0, fontSize: uiSize(15.5) },
  pressed: { opacity: 0.7 },
});
