/*
 * Draws a card with a line chart, or a sentence in its place when nothing was measured. The
 * geometry comes from the helpers of `chart-line`, in units of a 340 by 172 drawing that the SVG
 * scales to the card.
 */
import { View } from 'react-native';
import Svg, { Circle, Line, Path, Text } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { type AdminChartPoint, chartLine, chartTop, LEFT, pointPlace, RIGHT, valueHeight } from './chart-line';
import { formatAdminTime } from './wording';

type AdminChartProps = {
  /** A Russian source text. */
  title: string;
  /**
   * In order of time, because the line joins neighbours in the array.
   */
  points: readonly AdminChartPoint[];
  /**
   * Must differ from `to`: places are worked out by dividing by the span between them.
   */
  from: number;
  to: number;
  unit: string;
  percent?: boolean;
};

/** How something measured went over time. */
export function AdminChart({ title, points, from, to, unit, percent = false }: AdminChartProps) {
  // At least 1, so a chart of zeros doesn't divide by zero.
  const top = chartTop(points, percent);
  // A measured 0 counts; only null is left out.
  const measured = points.filter(({ value }) => value !== null);
  // A lone point gives a path with just a move, which draws nothing, so it gets a dot.
  const only = measured.length === 1 ? pointPlace(measured[0]!, from, to, top) : undefined;
  const label = { fill: colors.muted, fontSize: 12 };
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t(title)}
      </SectionText>
      {measured.length === 0 ? (
        <SectionText style={g.small}>{t('Данные ещё не накоплены')}</SectionText>
      ) : (
        <Svg
          width="100%"
          height={uiSize(172)}
          viewBox="0 0 340 172"
          accessibilityRole="image"
          accessibilityLabel={t(title)}
        >
          {[0, 0.5, 1].map(part => {
            // The three lines lie at 134, 79 and 24; with a top of 7 they read 0, 4 and 7.
            const y = valueHeight(part);
            return [
              <Line key={`line ${part}`} x1={LEFT} x2={RIGHT} y1={y} y2={y} stroke={colors.line} />,
              <Text key={`value ${part}`} x={LEFT - 6} y={y + 4} textAnchor="end" {...label}>
                {/* Half of one would be rounded up to the same. */}
                {part === 0.5 && top < 2 ? '' : Math.round(top * part)}
              </Text>,
            ];
          })}
          <Path d={chartLine(points, from, to, top)} stroke={colors.blue} strokeWidth={2} fill="none" />
          {only && <Circle cx={only.x} cy={only.y} r={3} fill={colors.blue} />}
          <Text x={RIGHT} y={14} textAnchor="end" {...label}>
            {unit}
          </Text>
          <Text x={LEFT} y={162} {...label} fontSize={10}>
            {formatAdminTime(from)}
          </Text>
          <Text x={RIGHT} y={162} textAnchor="end" {...label} fontSize={10}>
            {formatAdminTime(to)}
          </Text>
        </Svg>
      )}
    </View>
  );
}
