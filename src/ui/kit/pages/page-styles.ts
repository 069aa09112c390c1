/*
 * Holds the style table `g` that the pages share, and the list of ways to connect. Lengths pass
 * through `uiSize` and colours are read from `colors` inside the function given to `themedStyles`,
 * not copied into constants beside it. Some entries are whole looks, such as `card`, `button` and
 * `input`; others, such as `selected`, `secondary`, `danger` and `code`, state just what differs.
 * Those have to come after the base in a style array, because the later entry wins.
 */
import { t } from '@/core/i18n/language';
import { colors, themedStyles } from '../../theme/themed-styles';
import { uiSize } from '../text/ui-scale';

/**
 * Scales the letters and the line together, so that a larger text doesn't run into the line above:
 * `type(16, 24)` gives `uiSize(16)` and `uiSize(24)`. The result is spread into a style, where
 * keys written after it would replace its own.
 */
const type = (fontSize: number, lineHeight: number) => ({
  fontSize: uiSize(fontSize),
  lineHeight: uiSize(lineHeight),
});

/** What the pages of account, connection and settings are made of. */
export const g = themedStyles(() => ({
  flex: { flex: 1 },
  page: {
    width: '100%',
    maxWidth: uiSize(540),
    alignSelf: 'center',
    padding: uiSize(20),
    paddingTop: uiSize(24),
    paddingBottom: uiSize(36),
    gap: uiSize(20),
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  brand: { fontSize: uiSize(36), fontWeight: '900', letterSpacing: uiSize(0.5), color: colors.purple },
  title: { ...type(29, 35), fontWeight: '700', color: colors.ink },
  heading: { ...type(20, 27), fontWeight: '600', color: colors.ink },
  body: { ...type(16, 24), color: colors.text },
  small: { ...type(13, 20), color: colors.muted },
  label: { fontSize: uiSize(16), fontWeight: '600', color: colors.ink },
  step: { fontSize: uiSize(12), fontWeight: '700', letterSpacing: uiSize(1.1), color: colors.blue },
  track: { flexDirection: 'row', gap: uiSize(6) },
  segment: { height: uiSize(4), flex: 1, borderRadius: uiSize(2), backgroundColor: colors.blueLight },
  card: {
    backgroundColor: colors.surface,
    borderRadius: uiSize(20),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    padding: uiSize(20),
    gap: uiSize(10),
  },
  // The thicker border takes its unit from the padding, so that nothing moves.
  selected: {
    borderWidth: uiSize(2),
    borderColor: colors.blue,
    backgroundColor: colors.blueLight,
    padding: uiSize(19),
  },
  button: {
    borderRadius: uiSize(15),
    backgroundColor: colors.blue,
    padding: uiSize(17),
    minHeight: uiSize(56),
    alignItems: 'center',
    justifyContent: 'center',
  },
  // A name without a blank breaks at the edge.
  buttonText: {
    maxWidth: '100%',
    fontSize: uiSize(16),
    fontWeight: '600',
    color: colors.onAccent,
    textAlign: 'center',
  },
  secondary: { backgroundColor: colors.blueLight },
  danger: { backgroundColor: colors.errorSurface },
  input: {
    borderWidth: uiSize(1),
    borderColor: colors.line,
    borderRadius: uiSize(14),
    padding: uiSize(16),
    minHeight: uiSize(56),
    fontSize: uiSize(17),
    color: colors.ink,
    backgroundColor: colors.surface,
  },
  code: { minHeight: uiSize(104), maxHeight: uiSize(150), fontSize: uiSize(16) },
  notice: {
    borderRadius: uiSize(15),
    padding: uiSize(16),
    backgroundColor: colors.successSurface,
    gap: uiSize(6),
  },
  good: { ...type(16, 23), color: colors.successInk },
  error: {
    ...type(15, 23),
    backgroundColor: colors.errorSurface,
    padding: uiSize(16),
    borderRadius: uiSize(14),
    color: colors.errorInk,
  },
  choice: { fontSize: uiSize(26), color: colors.blue },
}));

/** The ways to connect that the account pages name. */
export const modes: readonly { readonly id: string; readonly title: string }[] = [
  {
    id: 'vps-relay',
    // A getter asks `t` each time the title is read. A plain property would be filled once, when
    // the module loads, and would keep the language of that moment. Copying the entry with a
    // spread has the same effect, so pass the entry itself.
    get title() {
      return t('Через личный сервер');
    },
  },
];
