/*
 * Draws the head of an activity from labels and targets that are given in the units of a drawing.
 * Lengths are scaled by `px` from the layout context, while vertical positions go through
 * `referenceY` with the navigation. Labels are only read; targets become buttons that call what
 * the screen passed in, except the lock, which is only drawn. The head keeps no state of its own.
 */
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import type { ActivityFrame } from './activity-frame';
import { type Navigation, referenceY, useActivityLayout } from './activity-layout';
import type { Label, Target } from './looks/activity-look';

type ActivityChromeProps = {
  frame: ActivityFrame;
  navigation: Navigation;
  words: Readonly<Record<Label['text'], string>>;
  menuLabel: string;
  /**
   * Disables every button of the head, the menu and the updates too, not just “back”.
   */
  busy: boolean;
  back: () => void;
  openMenu: () => void;
  openUpdates: () => void;
};

/** The smallest that a finger finds. */
const TOUCH = 44;

/** The texts and buttons of the head, above the page. */
export const ActivityChrome = memo(function ActivityChrome({
  frame: { ink, labels, logo, targets },
  navigation,
  words,
  menuLabel,
  busy,
  back,
  openMenu,
  openUpdates,
}: ActivityChromeProps) {
  const { width, bodyStart, px } = useActivityLayout();
  const buttons = {
    back: { label: t('Назад'), press: back, testID: 'activity-back' },
    menu: { label: menuLabel, press: openMenu, testID: 'activity-theme-menu' },
    updates: { label: t('Обновления'), press: openUpdates, testID: 'activity-updates' },
  };
  // The picture of the wordmark is used only where the app's name is exactly `Rivu`; under another
  // name the label is written as text. `referenceY` places the middle of the picture, and half its
  // scaled height is then taken off, so that it stays centred there.
  return (
    <View testID="activity-chrome" style={[styles.chrome, { width, height: bodyStart }]}>
      {labels.map(label =>
        label.text === 'rivu' && logo && words.rivu === 'Rivu' ? (
          <Image
            key={label.text}
            accessibilityRole="image"
            accessibilityLabel={words.rivu}
            source={logo.picture}
            resizeMode="stretch"
            fadeDuration={0}
            style={[
              styles.placed,
              {
                left: px(logo.left),
                top: referenceY(navigation, logo.top + logo.height / 2) - px(logo.height / 2),
                width: px(logo.width),
                height: px(logo.height),
              },
            ]}
          />
        ) : (
          <SectionText
            key={label.text}
            {...covered}
            matchIos
            numberOfLines={1}
            adjustsFontSizeToFit
            minimumFontScale={0.73}
            style={[
              styles.label,
              labelStyle(label, px, referenceY(navigation, label.y)),
              { color: label.colour ?? ink },
            ]}
          >
            {words[label.text]}
          </SectionText>
        ),
      )}
      {targets.map(({ name, x, y, icon, size }) => {
        const side = px(size);
        const middle = referenceY(navigation, y);
        const mark = <Mark name={icon} size={side} colour={ink} />;
        // Has to come before the lookup, as `buttons` has no `lock`. It is placed by its own size,
        // since nobody presses it.
        if (name === 'lock') {
          return (
            <View key={name} {...covered} style={[styles.label, { left: px(x) - side / 2, top: middle - side / 2 }]}>
              {mark}
            </View>
          );
        }
        const { label, press, testID } = buttons[name];
        // An icon gets a field 44 wide whatever its size; a `none` target 120 wide gets 120, and
        // one of 30 still gets 44. The field is then kept within the head: in a width of 412, a
        // middle at 10 would put the left edge at -12, which becomes 0, and at the other side it
        // stops at 368. The height stays 44.
        const reach = icon === 'none' ? Math.max(TOUCH, side) : TOUCH;
        return (
          <Pressable
            key={name}
            testID={testID}
            accessibilityRole="button"
            accessibilityLabel={label}
            disabled={busy}
            onPress={press}
            style={[
              styles.placed,
              styles.button,
              {
                left: Math.max(0, Math.min(px(x) - reach / 2, width - reach)),
                top: middle - TOUCH / 2,
                width: reach,
              },
            ]}
          >
            {mark}
          </Pressable>
        );
      })}
    </View>
  );
});

/**
 * The box is as high as its one line, 1.24 times the text size, and is centred on `middle`: with
 * one pixel to a unit, size 20 gives 24.8, and the top lies 12.4 above. `left` and `right` fix the
 * width, so a longer text has to shrink into it.
 */
function labelStyle({ left, right, size, weight, isCentred }: Label, px: (units: number) => number, middle: number) {
  const height = px(size * 1.24);
  return {
    left: px(left),
    top: middle - height / 2,
    width: px(right - left),
    height,
    fontSize: px(size),
    lineHeight: height,
    fontWeight: weight,
    textAlign: isCentred ? 'center' : 'left',
  } as const;
}

/** In a square of 24 units. A dot is a line without length. */
const marks: Readonly<Record<Exclude<Target['icon'], 'none'>, { path: string; pen?: number }>> = {
  arrow: { path: 'M21 12H3M11 4l-8 8 8 8' },
  chevron: { path: 'M15 4l-8 8 8 8' },
  more: { path: 'M12 4.5h.02M12 12h.02M12 19.5h.02', pen: 3.4 },
  dots: { path: 'M4.5 12h.02M12 12h.02M19.5 12h.02', pen: 3.4 },
  bell: {
    path: 'M3 17h18l-2.7-3.8V9A6.3 6.3 0 0 0 13 2.8V2a1 1 0 0 0-2 0v.8A6.3 6.3 0 0 0 5.7 9v4.2zM9.5 19a2.5 2.5 0 0 0 5 0',
  },
  profile: {
    path: 'M2 12a10 10 0 1 0 20 0 10 10 0 1 0-20 0M8 9a4 4 0 1 0 8 0 4 4 0 1 0-8 0M4 19C8 13.2 16 13.2 20 19',
    pen: 2.15,
  },
  lock: { path: 'M4 10h16v11H4zM7.5 10V7a4.5 4.5 0 0 1 9 0v3M12 14v3' },
};

function Mark({ name, size, colour }: { name: Target['icon']; size: number; colour: string }) {
  if (name === 'none') return null;
  // The pen is in units of the 24 square and grows with the icon: 1.75 becomes 3.5 at a size of
  // 48.
  const { path, pen = 1.75 } = marks[name];
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24" aria-hidden>
      <Path d={path} fill="none" stroke={colour} strokeWidth={pen} strokeLinecap="round" strokeLinejoin="round" />
    </Svg>
  );
}

/**
 * Presses that miss the buttons pass through the head. A button's height has to stay `TOUCH`,
 * because half of that is taken off to find its top.
 */
const styles = StyleSheet.create({
  // It comes before the page, so that it is also found first, and lies above it.
  chrome: { position: 'absolute', zIndex: 1, top: 0, left: 0, pointerEvents: 'box-none' },
  placed: { position: 'absolute' },
  label: { position: 'absolute', ...coveredStyle },
  button: { height: TOUCH, alignItems: 'center', justifyContent: 'center' },
});
