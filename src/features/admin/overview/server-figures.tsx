/*
 * Turns one parsed overview into cards, charts and a list of administrators' actions. The figures
 * of the machine are shown only while its last measurement is fresh, whereas traffic, charts and
 * actions don't depend on that. All ages and ranges are reckoned from the server's own time, so a
 * wrong clock on the device changes nothing here.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChart } from './chart';
import { actionLabel, targetLabel } from './journal-labels';
import type { AdminHostSample, AdminOverview, TrafficKind } from './server-records';
import { formatAdminBytes, formatAdminTime, formatNumber } from './wording';

/** Measurements that are older say nothing of the present. */
const FRESH_MS = 90_000;
/**
 * Times are in milliseconds, so the chosen hours are multiplied by this.
 */
const HOUR_MS = 3_600_000;
/**
 * Stands for a value that is unknown, as opposed to zero.
 */
const NONE = '—';

/**
 * The order of the cards. The first of each pair is the key into both `traffic` and `rates`.
 */
const TRAFFIC: readonly (readonly [TrafficKind, string])[] = [
  ['audio', 'Голос · RTP'],
  ['video', 'Видео · RTP'],
  ['text', 'Текст и конверты'],
];

/**
 * What is drawn over the period, each chart taking one value out of a sample. In the network
 * charts `&&` lets null and 0 through as they are, so a gap isn't drawn as zero; 250000 bytes a
 * second become 250 KB/s.
 */
const CHARTS: readonly {
  title: string;
  unit: string;
  percent?: boolean;
  value: (sample: AdminHostSample) => number | null;
}[] = [
  { title: 'Загрузка CPU', unit: '%', percent: true, value: ({ cpuPercent }) => cpuPercent },
  { title: 'Использование памяти', unit: '%', percent: true, value: ({ memoryPercent }) => memoryPercent },
  { title: 'Сеть VPS: приём', unit: 'KB/s', value: ({ rxRate }) => rxRate && rxRate / 1000 },
  { title: 'Сеть VPS: отправка', unit: 'KB/s', value: ({ txRate }) => txRate && txRate / 1000 },
];

/** What the server says of itself, and of those who look after it. */
export function ServerFigures({ overview, hours }: { overview: AdminOverview; hours: number }) {
  const { serverTime, host, samples, traffic, rates } = overview;
  // A measurement 60 seconds older than the server's time still counts, one of 120 seconds
  // doesn't. When it is too old or absent, `fresh` is undefined, and every line of the machine
  // below falls back to a dash.
  const fresh = host && serverTime - host.time <= FRESH_MS ? host : undefined;
  // The loose comparison catches both null, for what the server couldn't tell, and undefined, for
  // no fresh measurement. A true 0 is still written as 0%.
  const percent = (value: number | null | undefined) => (value == null ? NONE : `${formatNumber(value)}%`);
  const speed = (value: number | null | undefined) => (value == null ? NONE : `${formatAdminBytes(value)}/s`);
  // The labels serve as keys in the list, so they must differ. The number of accounts doesn't come
  // from the measurement and is shown even when that is old.
  const lines: readonly (readonly [label: string, value: string])[] = [
    ['Аккаунты', String(overview.accounts)],
    ['CPU', percent(fresh?.cpuPercent)],
    ['Память', percent(fresh?.memoryPercent)],
    ['Диск занят', percent(fresh?.diskPercent)],
    ['VPS: входящий', speed(fresh?.rxRate)],
    ['VPS: исходящий', speed(fresh?.txRate)],
  ];
  // The charts run from `hours` before the server's time up to it: 24 hours make a range of
  // 86400000 ms. Samples are passed on in full, with null where a value is unknown.
  return (
    <>
      <SectionText style={g.small}>{`${t('Обновлено: ')}${formatAdminTime(serverTime)}`}</SectionText>
      <View style={g.card}>
        {lines.map(([label, value]) => (
          <SectionText key={label} style={g.body}>{`${t(label)}: ${value}`}</SectionText>
        ))}
      </View>
      {!fresh && <SectionText style={g.small}>{t('Свежие измерения VPS недоступны.')}</SectionText>}
      {TRAFFIC.map(([kind, label]) => (
        <View key={kind} style={g.card}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {`${t(label)}: ${formatAdminBytes(traffic[kind])}`}
          </SectionText>
          <SectionText style={g.small}>
            {`${formatAdminBytes(rates[kind])}/s · ${t('среднее за прошлую минуту')}`}
          </SectionText>
        </View>
      ))}
      <SectionText style={g.small}>
        {t(
          'Голос и видео — отправленные RTP-байты по отчётам новых клиентов каждые 10 секунд; последние секунды и старые клиенты могут не учитываться. Текст — принятые зашифрованные сообщения и конверты без вложений. Это не тарификация. Сеть VPS включает весь обмен сервера, в том числе TURN и служебные данные.',
        )}
      </SectionText>
      {CHARTS.map(({ value, ...chart }) => (
        <AdminChart
          key={chart.title}
          {...chart}
          points={samples.map(sample => ({ time: sample.time, value: value(sample) }))}
          from={serverTime - hours * HOUR_MS}
          to={serverTime}
        />
      ))}
      <ActionList overview={overview} />
    </>
  );
}

/**
 * An action without a name is shown as it came. The target is looked up by the action too, so
 * settings get a readable name, while an action outside that table, such as `grant`, keeps the
 * target of the entry.
 */
function ActionList({ overview: { audit } }: { overview: AdminOverview }) {
  return (
    <>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Журнал действий')}
      </SectionText>
      {audit.length === 0 && <SectionText style={g.small}>{t('Записей пока нет')}</SectionText>}
      {audit.map(({ id, time, action, actor, target }) => (
        <View key={id} style={g.card}>
          <SectionText style={g.label}>{`${formatAdminTime(time)} · ${t(actionLabel(action))}`}</SectionText>
          <SectionText selectable style={g.small}>
            {`${actor}\n${t(targetLabel(action, target))}`}
          </SectionText>
        </View>
      ))}
    </>
  );
}
