/*
 * Draws the two tabs that pick a side and, under them, a button that opens a menu of the filters
 * this side has. Side, filter and the open state all belong to the owner: presses are only
 * reported, and the new values come back as props. The look of the mode supplies colours and
 * corners, with the palette standing in for some that it leaves out, and sizes grow with the page
 * width.
 */
import { useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { type MailboxFilter, mailboxFilters } from '@/model/letters/mailbox-list';
import type { SocialLetter } from '@/model/letters/social-letter';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { AnchoredMenu } from '@/ui/kit/windows/anchored-menu';
import { useEnvelopeAppearance } from '../look/appearance';
import { PAGE_MARGIN, usePageWidth } from '../look/mailbox-sizes';
import type { EnvelopeMode } from '../looks/look-list';
import { MailboxMenuItem, menuBox } from './menu-item';

/** Whose letters a list shows: those of others, or the own ones. */
export type MailboxSide = SocialLetter['from'];

/**
 * Tabs stand in this order. The names are keys that `t` translates on each render, not once when
 * the module loads.
 */
const sides = [
  { side: 'peer', name: 'Мне', icon: 'envelope' },
  { side: 'me', name: 'От меня', icon: 'send' },
] as const;

/** The first is the one that a side begins with. */
export const filtersOf: Readonly<Record<MailboxSide, readonly [MailboxFilter, ...MailboxFilter[]]>> = {
  peer: ['closed', 'opened', 'favorites'],
  me: ['all', 'closed', 'opened', 'favorites'],
};

type MailboxListControlsProps = {
  mode: EnvelopeMode;
  /**
   * Also picks the menu's rows through `filtersOf`.
   */
  side: MailboxSide;
  filter: MailboxFilter;
  /** The menu of filters. Whoever takes its choice closes it. */
  open: boolean;
  /**
   * The button passes the opposite of `open`, a dismissal of the menu passes false.
   */
  setOpen: (open: boolean) => void;
  busy: boolean;
  /**
   * The owner should set a fitting filter along with the side: 'all' is listed for 'me' but not
   * for 'peer', so keeping it across the change would leave no row selected. `show` in
   * `useMailboxList` does this by going to the first filter of the new side.
   */
  onSide: (side: MailboxSide) => void;
  /**
   * Runs even when the row of the current filter is pressed again.
   */
  onFilter: (filter: MailboxFilter) => void;
  /** How many letters a filter shows. */
  count: (filter: MailboxFilter) => number;
};

/** Says which letters a mailbox lists. */
export function MailboxListControls(props: MailboxListControlsProps) {
  // `count` is called only while rows are built, and those are built only while `open` is true. A
  // closed menu counts nothing; an open one counts on each render, three times for 'peer' and four
  // for 'me'.
  const { mode, side, filter, open, setOpen, busy } = props;
  // The menu is placed by this view, which is why it has `collapsable={false}`: Android may
  // otherwise flatten a plain wrapper away, leaving nothing to measure.
  const anchor = useRef<View>(null);
  // Scale against a page 338 wide. At 507 it is 1.5, so tab labels are 27 and the row at least 54
  // high. At 270.4 it is 0.8: labels shrink to 14.4, but the row keeps its minimum of 36.
  const unit = usePageWidth() / 338;
  const { palette, list: look } = useEnvelopeAppearance(mode);
  // A tab's radius is one less than `corner`, 10 for the default 11, so its fill follows the inner
  // edge of the 1-wide border.
  const { corner = 11, chosen } = look;
  const label = t(mailboxFilters[filter].name);
  return (
    <>
      <View style={[styles.band, look.band !== undefined && { backgroundColor: look.band, paddingVertical: 6 }]}>
        <View
          accessibilityRole="tablist"
          style={[
            styles.tabs,
            {
              minHeight: Math.max(36, 36 * unit),
              borderRadius: corner,
              borderColor: look.line ?? palette.line,
              backgroundColor: look.tabs,
            },
          ]}
        >
          {sides.map(({ side: each, name, icon }) => {
            const isChosen = each === side;
            // The chosen tab takes ink and fill from the same `chosen` pair; the other one falls
            // back to the palette if the look sets no ink.
            const ink = isChosen ? chosen.ink : (look.ink ?? palette.ink);
            return (
              <Pressable
                key={each}
                testID={`${mode}-side-${each}`}
                accessibilityRole="tab"
                aria-selected={isChosen}
                disabled={busy}
                hitSlop={{ top: 5, bottom: 5 }}
                onPress={() => props.onSide(each)}
                style={[styles.tab, { borderRadius: corner - 1 }, isChosen && { backgroundColor: chosen.fill }]}
              >
                {look.hasIcons && <Icon name={icon} size={21 * unit} color={ink} />}
                <SectionText
                  matchIos
                  style={{
                    color: ink,
                    fontSize: 18 * unit,
                    lineHeight: 24 * unit,
                    fontWeight: isChosen ? '700' : '500',
                  }}
                >
                  {t(name)}
                </SectionText>
              </Pressable>
            );
          })}
        </View>
      </View>
      <View ref={anchor} collapsable={false} style={{ alignSelf: look.filter }}>
        <Pressable
          testID={`${mode}-filter`}
          accessibilityRole="button"
          aria-expanded={open}
          disabled={busy}
          onPress={() => setOpen(!open)}
          style={[
            styles.filter,
            {
              borderColor: palette.line,
              borderRadius: look.filterCorner ?? 20,
              backgroundColor: look.ground,
            },
          ]}
        >
          <SectionText
            matchIos
            style={{ flexShrink: 1, color: palette.ink, fontSize: 17 * unit, lineHeight: 22 * unit }}
          >
            {label}
          </SectionText>
          <View style={{ transform: [{ rotate: open ? '-90deg' : '90deg' }] }}>
            <Icon name="chevron" size={18} color={palette.ink} />
          </View>
        </Pressable>
      </View>
      <AnchoredMenu
        anchor={anchor}
        open={open}
        onDismiss={() => setOpen(false)}
        label={label}
        testID={`${mode}-filter-menu`}
        style={menuBox(palette)}
      >
        {open &&
          filtersOf[side].map(each => (
            <MailboxMenuItem
              key={each}
              testID={`${mode}-filter-${each}`}
              label={`${t(mailboxFilters[each].name)} · ${props.count(each)}`}
              palette={palette}
              selected={each === filter}
              onPress={() => props.onFilter(each)}
            />
          ))}
      </AnchoredMenu>
    </>
  );
}

/**
 * The band's negative margin and its padding both use `PAGE_MARGIN`: the first stretches the
 * colour to the page edges, the second keeps the tabs in line with the rest. Change them together.
 */
const styles = StyleSheet.create({
  band: { marginHorizontal: -PAGE_MARGIN, paddingHorizontal: PAGE_MARGIN },
  tabs: { flexDirection: 'row', borderWidth: 1 },
  tab: { flex: 1, flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 8 },
  filter: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: 8,
    minHeight: 44,
    paddingHorizontal: 16,
    borderWidth: 1,
  },
});
